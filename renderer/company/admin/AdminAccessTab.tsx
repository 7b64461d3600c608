import { Lock } from 'lucide-react'
import { useState } from 'react'
import type { AccessDefaults, AccessList } from '../../../common/company/administration.ts'
import type { CompanyTeam } from '../../../common/company/directory.ts'
import { failed, succeeded } from '../../../common/company/errors.ts'
import { withOwnIds } from '../../../common/company/ids.ts'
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
import { Check, LabelledField, optionsOf, Select, toggled } from '../controls/Fields.tsx'
import frame from '../controls/frame.module.css'
import { useCompanyAction, useCompanyQuery, useTeams } from '../controls/requests.ts'
import { dotted } from '../controls/texts.ts'
import { AdminTable } from './AdminTable.tsx'
import styles from './admin.module.css'

const ROLE_DEFAULT_CHOICE = '__role_default__'

type AccessMember = AccessList['members'][number]

const levelOptions = (t: Translate) => optionsOf(accessLevels, level => t(`company.levels.${level}`))

export function AdminAccessTab({ canAdmin }: { canAdmin: boolean }) {
  const t = useTranslate()
  const list = useCompanyQuery(['accessList'], company => company.accessList())
  const teams = useTeams().data ?? []
  const { data } = list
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

const changedFrom = (before: AccessDefaults, chosen: AccessDefaults): AccessDefaults =>
  Object.fromEntries(
    companyRoles.filter(role => chosen[role] !== before[role]).map(role => [role, chosen[role]]),
  )

function AccessDefaultsCard({ defaults, editable, onSaved }: AccessDefaultsCardProps) {
  const t = useTranslate()
  const [changes, setChanges] = useState<AccessDefaults>({})
  const [saved, setSaved] = useState(false)
  const { busy, error, run } = useCompanyAction()
  const working = { ...defaults, ...changes }
  const save = () =>
    run(
      async company => {
        const list = await company.accessList()
        if (!list.ok) return list
        const next = { ...list.data.defaults, ...changedFrom(defaults, working) }
        const answer = await company.setAccessDefaults(next)
        return answer.ok ? succeeded(next) : answer
      },
      next => {
        onSaved(next)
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
            {saved && (
              <span role="status" className={layout.small}>
                {t('company.manage.saved')}
              </span>
            )}
            <Button
              disabled={busy || companyRoles.every(role => working[role] === defaults[role])}
              onClick={save}
            >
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

function MemberAccessRow({ member, roleDefault, teams, editable, onSaved }: MemberAccessRowProps) {
  const t = useTranslate()
  const { busy, error, run } = useCompanyAction()
  const name = memberDisplayName(member)
  const disabled = !editable || busy
  /** Without a choice, the level stays as it is now. */
  const save = (choice?: AccessLevel | null, ticked = member.extraTeamIds) =>
    void run(async company => {
      const list = await company.accessList()
      if (!list.ok) return list
      const now = list.data.members.find(({ userId }) => userId === member.userId)
      if (!now) return failed('invalid_user')
      const level = choice === undefined && now.explicit ? now.level : (choice ?? null)
      const extraTeamIds =
        level === 'teams_plus' ? withOwnIds(member.extraTeamIds, ticked, now.extraTeamIds) : []
      const answer = await company.setAccess([member.userId], level, extraTeamIds)
      const explicit = level !== null
      return answer.ok
        ? succeeded({ ...now, level: level ?? roleDefault ?? now.level, extraTeamIds, explicit })
        : answer
    }, onSaved)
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
            value={member.explicit ? member.level : ROLE_DEFAULT_CHOICE}
            disabled={disabled}
            onChange={choice => save(choice === ROLE_DEFAULT_CHOICE ? null : choice)}
          />
        }
      >
        <Facts>
          {dotted(t(`company.roles.${member.role}`), member.teams.map(team => team.name).join(', '))}
        </Facts>
        <ErrorLine code={error} />
      </ListRow>
      {member.explicit && member.level === 'teams_plus' && (
        <div className={styles.indented}>
          <LabelledField label={t('company.manage.access.extraTeamsHelp')}>
            {teams.map(({ id, name }) => (
              <Check
                key={id}
                checked={member.extraTeamIds.includes(id)}
                disabled={disabled}
                onChange={() => save(undefined, toggled(member.extraTeamIds, id))}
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
