/*
 * Lets an admin set the default access level of each role and the level of single members, with
 * extra teams where the level is "teams_plus". Both parts show one accessList query and patch its
 * data after a save, so a new role default also reaches the labels in the member rows. Every save
 * reads the list again first and puts just the user's own change on top, because the write
 * replaces more than that change. Edits that aren't saved yet are kept apart from the loaded data
 * and laid over it for display.
 */
import { Lock } from 'lucide-react'
import { useState } from 'react'
import type { AccessDefaults, AccessList } from '../../../common/company/administration.ts'
import type { CompanyTeam } from '../../../common/company/directory.ts'
import { failed, succeeded } from '../../../common/company/errors.ts'
import {
  type AccessLevel,
  accessLevels,
  companyRoles,
  memberDisplayName,
} from '../../../common/company/roles.ts'
import { Button } from '../../kit/Button.tsx'
import { Card } from '../../kit/Card.tsx'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { type Translate, useTranslate } from '../../texts/language.tsx'
import { ErrorLine, Facts, ListRow, LoadState, Note, Section } from '../controls/Blocks.tsx'
import { Check, LabelledField, optionsOf, Select } from '../controls/Fields.tsx'
import frame from '../controls/frame.module.css'
import { useCompanyAction, useCompanyQuery, useTeams } from '../controls/requests.ts'
import { dotted } from '../controls/texts.ts'
import { AdminTable } from './AdminTable.tsx'
import styles from './admin.module.css'

/**
 * Stands for "no level of their own" in the select; it is turned into null before saving and isn't
 * sent.
 */
const ROLE_DEFAULT_CHOICE = '__role_default__'

type AccessMember = AccessList['members'][number]

const levelOptions = (t: Translate) => optionsOf(accessLevels, level => t(`company.levels.${level}`))

export function AdminAccessTab({ canAdmin }: { canAdmin: boolean }) {
  const t = useTranslate()
  const list = useCompanyQuery(['accessList'], company => company.accessList())
  const teams = useTeams().data ?? []
  const { data } = list
  // Swaps in the saved member by user ID and leaves the order and the other rows as they are.
  const replace = (saved: AccessMember) =>
    list.setData(before => ({
      ...before,
      members: before.members.map(member => (member.userId === saved.userId ? saved : member)),
    }))
  return (
    <>
      <Note>{t('company.manage.access.intro')}</Note>
      <LoadState query={list} />
      {data && (
        <>
          <AccessDefaultsCard
            defaults={data.defaults}
            editable={canAdmin}
            onSaved={defaults => list.setData(before => ({ ...before, defaults }))}
          />
          <Section title={t('company.manage.access.people')}>
            <AdminTable
              label={t('company.manage.access.people')}
              rows={data.members}
              rowKey={({ userId }) => userId}
              empty={t('company.manage.access.empty')}
            >
              {member => (
                <MemberAccessRow
                  member={member}
                  roleDefault={data.defaults[member.role]}
                  teams={teams}
                  editable={canAdmin && member.role !== 'owner'}
                  onSaved={replace}
                />
              )}
            </AdminTable>
          </Section>
        </>
      )}
    </>
  )
}

interface AccessDefaultsCardProps {
  defaults: AccessDefaults
  editable: boolean
  onSaved: (defaults: AccessDefaults) => void
}

/**
 * Keeps just the roles whose level differs: if one role out of several was altered, the result has
 * that one key, and equal inputs give an empty object.
 */
const changedFrom = (before: AccessDefaults, chosen: AccessDefaults): AccessDefaults =>
  Object.fromEntries(
    companyRoles.filter(role => chosen[role] !== before[role]).map(role => [role, chosen[role]]),
  )

function AccessDefaultsCard({ defaults, editable, onSaved }: AccessDefaultsCardProps) {
  const t = useTranslate()
  // Holds the picked levels only, so roles that weren't touched follow the defaults prop when it
  // changes.
  const [changes, setChanges] = useState<AccessDefaults>({})
  const [saved, setSaved] = useState(false)
  const { busy, error, run } = useCompanyAction()
  const working = { ...defaults, ...changes }
  // Compares levels instead of looking for entries in changes: a role set to another level and
  // back again counts as unchanged, and the save button is disabled.
  const isChanged = companyRoles.some(role => working[role] !== defaults[role])
  const save = () =>
    run(
      async company => {
        const list = await company.accessList()
        if (!list.ok) return list
        // The whole set is written, so it starts from what was just read. If another admin has
        // meanwhile changed one role and this user another, both changes end up in next; starting
        // from the defaults prop would undo the first.
        const next = { ...list.data.defaults, ...changedFrom(defaults, working) }
        const answer = await company.setAccessDefaults(next)
        return answer.ok ? succeeded(next) : answer
      },
      next => {
        onSaved(next)
        // Here changes is what it was when the save began, and later may hold picks made since. A
        // role picked again during the save stays as an edit, while the ones just saved drop out.
        setChanges(later => changedFrom(changes, later))
        setSaved(true)
      },
    )
  return (
    <Card>
      <Section title={t('company.manage.access.defaults')}>
        <Note>{t('company.manage.access.defaultsSub')}</Note>
        <div className={frame.fields}>
          {companyRoles.map(role => (
            <LabelledField key={role} label={t(`company.roles.${role}`)}>
              <Select<AccessLevel | ''>
                label={t(`company.roles.${role}`)}
                any={working[role] ? undefined : '–'}
                options={levelOptions(t)}
                value={working[role] ?? ''}
                disabled={!editable}
                onChange={level => {
                  // Without this, setting the level and then putting it back would bring up the
                  // saved message again with no new save.
                  setSaved(false)
                  setChanges({ ...changes, [role]: level })
                }}
              />
            </LabelledField>
          ))}
        </div>
        <ErrorLine code={error} />
        {editable && (
          <div className={layout.buttons}>
            {saved && !isChanged && (
              <span role="status" className={layout.small}>
                {t('company.manage.saved')}
              </span>
            )}
            <Button disabled={busy || !isChanged} onClick={save}>
              {t(busy ? 'company.manage.saving' : 'company.manage.save')}
            </Button>
          </div>
        )}
      </Section>
    </Card>
  )
}

interface MemberAccessRowProps {
  member: AccessMember
  roleDefault: AccessLevel | undefined
  teams: CompanyTeam[]
  editable: boolean
  onSaved: (member: AccessMember) => void
}

/** The level null follows the default of the member's role. */
type AccessChange = { level: AccessLevel | null } | { teamId: string; ticked: boolean }

/**
 * Applies one change to a copy and leaves the given member alone. It serves twice: on the freshly
 * read member to work out what to write, and on the shown member to display changes that are still
 * being saved.
 */
function changed(before: AccessMember, change: AccessChange): AccessMember {
  const next = { ...before }
  if ('level' in change) {
    next.explicit = change.level !== null
    // Going back to the role default keeps the old level in the field; explicit is what says that
    // it no longer counts.
    next.level = change.level ?? before.level
  } else {
    // Taking the team out first means that ticking it twice doesn't list it twice, and filter
    // gives a new array, so the push doesn't touch the one in before.
    next.extraTeamIds = before.extraTeamIds.filter(id => id !== change.teamId)
    if (change.ticked) next.extraTeamIds.push(change.teamId)
  }
  // Extra teams belong only to an explicit "teams_plus". A member with that level and one extra
  // team who is set to null ends with explicit false and no extra teams.
  if (!next.explicit || next.level !== 'teams_plus') next.extraTeamIds = []
  return next
}

/** Each member's last save: the next one reads what it wrote. */
const lastSaves = new Map<string, Promise<unknown>>()

function MemberAccessRow({ member, roleDefault, teams, editable, onSaved }: MemberAccessRowProps) {
  const t = useTranslate()
  // Changes whose save hasn't finished, oldest first. They make the controls react at once, before
  // the backend has answered.
  const [unsaved, setUnsaved] = useState<AccessChange[]>([])
  const { error, run } = useCompanyAction()
  const { userId } = member
  const name = memberDisplayName(member)

  const save = async (change: AccessChange) => {
    const earlier = lastSaves.get(userId)
    const saving = run(async company => {
      // Two quick ticks for teams A and B must not both read the list without A. By waiting, the
      // second reads [A] and writes [A, B]; otherwise it would write [B] and lose the first.
      await earlier
      const list = await company.accessList()
      if (!list.ok) return list
      const now = list.data.members.find(each => each.userId === userId)
      // The member may have gone since the list was loaded; then nothing is written and the row
      // shows the error.
      if (!now) return failed('invalid_user')
      const next = changed(now, change)
      const answer = await company.setAccess([userId], next.explicit ? next.level : null, next.extraTeamIds)
      return answer.ok ? succeeded(next) : answer
    }, onSaved)
    // No await may come between reading the earlier save and this line, or two saves could wait
    // for the same one and then run side by side.
    lastSaves.set(userId, saving)
    setUnsaved(before => [...before, change])
    await saving
    // Removed after a failure too, so the row falls back to the last saved state. The comparison
    // is by object, since two pending changes may have the same content.
    setUnsaved(before => before.filter(each => each !== change))
  }
  // Replays the pending changes over the saved member in the order they were made; with none
  // pending this is the member itself.
  const { explicit, level, extraTeamIds } = unsaved.reduce(changed, member)
  const roleDefaultLabel = t('company.manage.access.roleDefault', {
    level: roleDefault ? t(`company.levels.${roleDefault}`) : '',
  })
  return (
    <>
      <ListRow
        title={
          <>
            {name}
            {member.protected && <Tag icon={Lock}>{t('company.manage.access.protected')}</Tag>}
          </>
        }
        aside={
          <Select<AccessLevel | typeof ROLE_DEFAULT_CHOICE>
            label={name}
            options={[[ROLE_DEFAULT_CHOICE, roleDefaultLabel], ...levelOptions(t)]}
            value={explicit ? level : ROLE_DEFAULT_CHOICE}
            disabled={!editable}
            onChange={choice => save({ level: choice === ROLE_DEFAULT_CHOICE ? null : choice })}
          />
        }
      >
        <Facts>
          {dotted(t(`company.roles.${member.role}`), member.teams.map(team => team.name).join(', '))}
        </Facts>
        <ErrorLine code={error} />
      </ListRow>
      {explicit && level === 'teams_plus' && (
        <div className={styles.indented}>
          <LabelledField label={t('company.manage.access.extraTeamsHelp')}>
            {teams.map(({ id, name }) => (
              <Check
                key={id}
                checked={extraTeamIds.includes(id)}
                disabled={!editable}
                onChange={event => save({ teamId: id, ticked: event.target.checked })}
              >
                {name}
              </Check>
            ))}
          </LabelledField>
        </div>
      )}
    </>
  )
}
