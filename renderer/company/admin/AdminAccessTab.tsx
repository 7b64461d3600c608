import { Lock } from 'lucide-react'
import { useState } from 'react'
import type { AccessDefaults, AccessList } from '../../../common/company/administration.ts'
import type { CompanyTeam } from '../../../common/company/directory.ts'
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
          <AccessDefaultsCard defaults={data.defaults} editable={canAdmin} />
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

function AccessDefaultsCard({ defaults, editable }: { defaults: AccessDefaults; editable: boolean }) {
  const t = useTranslate()
  const [changes, setChanges] = useState<AccessDefaults>({})
  const [saved, setSaved] = useState(false)
  const { busy, error, run } = useCompanyAction()
  const working = { ...defaults, ...changes }
  const save = () =>
    run(
      company => company.setAccessDefaults(working),
      () => setSaved(true),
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
  const save = (level: AccessLevel | null, extraTeamIds: string[]) =>
    void run(
      company => company.setAccess([member.userId], level, extraTeamIds),
      () =>
        onSaved({
          ...member,
          level: level ?? roleDefault ?? member.level,
          extraTeamIds,
          explicit: level !== null,
        }),
    )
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
            onChange={choice =>
              save(
                choice === ROLE_DEFAULT_CHOICE ? null : choice,
                choice === 'teams_plus' ? member.extraTeamIds : [],
              )
            }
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
                onChange={() => save('teams_plus', toggled(member.extraTeamIds, id))}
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
