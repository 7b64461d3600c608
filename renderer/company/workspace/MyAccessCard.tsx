/*
 * Tells a member what they may read in the company and why: their access level, role, teams,
 * meeting counts and the rules for restricted categories. The access data and its error come from
 * the parent's query, while the member record supplies the role card and the admin's way to the
 * console. Opening the console is the one action here, and it keeps its own error apart from the
 * query's.
 */
import { categoryLabel } from '../../../common/company/categories.ts'
import type { MemberMe, MyAccess } from '../../../common/company/identity.ts'
import { Button } from '../../kit/Button.tsx'
import { Card } from '../../kit/Card.tsx'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { ErrorLine, Facts, Note, Progress, Stat } from '../controls/Blocks.tsx'
import { LabelledField } from '../controls/Fields.tsx'
import { RoleGuide } from '../controls/RoleGuide.tsx'
import { useCompanyAction } from '../controls/requests.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'

/**
 * Both access and error are optional: neither means that the query is still under way, and an
 * error without data replaces the whole card.
 */
export function MyAccessCard({ me, access, error }: { me: MemberMe; access?: MyAccess; error?: string }) {
  const { t } = useCompanyTexts()
  // Holds the error of opening the console, shown in the last line of the card so that the access
  // details stay visible above it.
  const opening = useCompanyAction()
  // Data wins over an error: if both are present, the access details are shown and the query's
  // error is not.
  if (!access) return error ? <ErrorLine code={error} /> : <Progress>{t('company.access.loading')}</Progress>
  // Fills the teams placeholder of the level's explanation. Teams named Sales and Legal give
  // "Sales, Legal"; an empty list joins to an empty string, so the ellipsis takes its place.
  const extraTeams = access.extraTeams.map(({ name }) => name).join(', ') || '…'
  // The stats build their property names from the kind, so 'own' reads access.ownMeetings. The `as
  // const` on that list keeps the names literal, which lets the type checker match them against
  // MyAccess; a new kind needs both such a field and a text.
  return (
    <div className={layout.stack}>
      <div className={layout.columns}>
        <Card className={layout.lines}>
          <Facts>{t('company.access.level')}</Facts>
          <p className={layout.heading}>{t(`company.levels.${access.level}`)}</p>
          <Note>{t(`company.levelExplain.${access.level}`, { teams: extraTeams })}</Note>
          <Facts>
            {t('company.access.setByAdmin')}{' '}
            {t(access.explicit ? 'company.access.custom' : 'company.access.roleDefault')}
          </Facts>
        </Card>
        {me.role && (
          <Card className={layout.lines}>
            <Facts>{t('company.access.yourRole')}</Facts>
            <p className={layout.heading}>{t(`company.roles.${me.role}`)}</p>
            <Note>{t(`company.manage.members.roleGuide.${me.role}`)}</Note>
          </Card>
        )}
      </div>
      <RoleGuide highlight={me.role} />
      <Card className={layout.stack}>
        <Facts>{t('company.access.readable')}</Facts>
        <div className={layout.stats}>
          {(['readable', 'own', 'others', 'protected'] as const).map(kind => (
            <Stat key={kind} label={t(`company.access.${kind}`)} value={access[`${kind}Meetings`]} />
          ))}
        </div>
        <div className={layout.stats}>
          <LabelledField label={t('company.access.role')}>{t(`company.roles.${access.role}`)}</LabelledField>
          <LabelledField label={t('company.access.teams')}>
            {access.teams.length === 0
              ? t('company.access.noTeams')
              : access.teams.map(team => (
                  <Tag key={team.id}>{dotted(team.name, team.is_lead && t('company.access.lead'))}</Tag>
                ))}
          </LabelledField>
          <LabelledField label={t('company.access.extraTeams')}>
            {access.extraTeams.length > 0 &&
              access.extraTeams.map(team => <Tag key={team.id}>{team.name}</Tag>)}
          </LabelledField>
        </div>
      </Card>
      {access.restrictions && <Restrictions restrictions={access.restrictions} />}
      <Facts>{t('company.access.storage')}</Facts>
      {me.can.admin && (
        <Card className={layout.wrap}>
          <p className={layout.grow}>{t('company.access.consoleHint')}</p>
          <Button variant="secondary" onClick={() => void opening.run(company => company.openConsole())}>
            {t('company.access.openConsole')}
          </Button>
        </Card>
      )}
      <ErrorLine code={opening.error} />
    </div>
  )
}

/**
 * Takes restrictions that are known to exist, since the caller renders this only when the access
 * data has them. Categories show their label in the current language together with their
 * visibility.
 */
function Restrictions({ restrictions }: { restrictions: NonNullable<MyAccess['restrictions']> }) {
  const { t, lang, counted } = useCompanyTexts()
  // These decide which notes appear. The executive note is there either way, with one of two
  // texts. The participant note is left out at zero. The approval text depends on emergencyHolder
  // too, so a member who is no holder reads nothing about approval.
  const { categories, readsExecutive, participantMeetings, emergencyHolder, emergencyRequiresApproval } =
    restrictions
  return (
    <Card className={layout.lines}>
      <Facts>{t('company.access.restrictedTitle')}</Facts>
      <p>{t('company.access.restrictedBody')}</p>
      <div className={layout.wrap}>
        {categories.map(category => (
          <Tag key={category.id} tone="warn">
            {dotted(
              categoryLabel(category, category.id, lang),
              t(`company.visibility.${category.visibility}`),
            )}
          </Tag>
        ))}
      </div>
      <Note>{t(readsExecutive ? 'company.access.execYes' : 'company.access.execNo')}</Note>
      {participantMeetings > 0 && (
        <Note>
          {counted(participantMeetings, 'company.access.participantOne', 'company.access.participantN')}
        </Note>
      )}
      {emergencyHolder && (
        <Note>
          {t('company.access.emergencyHolder')}{' '}
          {emergencyRequiresApproval && t('company.access.emergencyApproval')}
        </Note>
      )}
    </Card>
  )
}
