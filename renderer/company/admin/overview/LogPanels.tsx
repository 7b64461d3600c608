/*
 * Draws two panels from one load: the emergency entries and the audit highlights. Both hand the
 * same slot to SlotView, so they wait, fail and appear together, and each takes just its own part
 * of the data. FirstRows then cuts the lists to 6 and 8 rows or shows the text for an empty one.
 * The helpers at the top of the component are shared, so both lists word an entry's actor alike.
 */
import { Tag } from '../../../kit/Chip.tsx'
import layout from '../../../kit/layout.module.css'
import { formatDateTime } from '../../../texts/short-date.ts'
import { Facts, ListRow, Section, Stat } from '../../controls/Blocks.tsx'
import { dotted, textIfKnown, useCompanyTexts } from '../../controls/texts.ts'
import { actionFamilyLabel, overviewActionFamilies } from '../action-families.ts'
import { FirstRows, SlotView } from './SlotView.tsx'
import type { OverviewSlots } from './use-overview.ts'

/**
 * Each name picks a figure out of last7Days and also ends a company.admin.week text key, so a new
 * one needs both. The order here is the order on screen.
 */
const auditWeekCounters = [
  'meeting_opens',
  'ai_questions',
  'ai_connections',
  'emergency',
  'admin_changes',
  'visibility',
] as const

export function LogPanels({ slot }: { slot: OverviewSlots['overview'] }) {
  const { t, lang } = useCompanyTexts()
  // System entries get a translated label in place of their stored actorName.
  const actorOf = (entry: { actorKind: string; actorName: string }) =>
    entry.actorKind === 'system' ? t('company.admin.system') : entry.actorName
  // Looks up the part after the first dot: 'emergency.approve' asks for the text 'approve'.
  // Without a dot indexOf gives -1, so the slice starts at 0 and keeps the whole action. An action
  // that has no text is shown raw.
  const stepOf = (action: string) =>
    textIfKnown(t, `company.admin.emergencySteps.${action.slice(action.indexOf('.') + 1)}`) ?? action
  return (
    <div className={layout.columns}>
      <Section title={t('company.admin.emergency')}>
        <SlotView slot={slot}>
          {({ emergency }) => (
            <FirstRows rows={emergency} limit={6} empty={t('company.admin.noEmergency')}>
              {entry => (
                <ListRow
                  title={
                    <>
                      {actorOf(entry)}
                      <Tag>{stepOf(entry.action)}</Tag>
                    </>
                  }
                >
                  <Facts>
                    {dotted(
                      textIfKnown(t, `company.reasons.${entry.reasonType}`) ?? entry.reasonType,
                      formatDateTime(entry.createdAt, lang),
                    )}
                  </Facts>
                </ListRow>
              )}
            </FirstRows>
          )}
        </SlotView>
      </Section>
      <Section title={t('company.admin.audit')}>
        <SlotView slot={slot}>
          {({ auditHighlights: { last7Days, notable } }) => (
            <>
              <div className={layout.stats}>
                {auditWeekCounters.map(counter => (
                  <Stat key={counter} label={t(`company.admin.week.${counter}`)} value={last7Days[counter]} />
                ))}
              </div>
              <FirstRows rows={notable} limit={8} empty={t('company.admin.noAudit')}>
                {entry => (
                  <ListRow title={actionFamilyLabel(t, entry.action, overviewActionFamilies)}>
                    <Facts>
                      {dotted(entry.action, formatDateTime(entry.createdAt, lang), actorOf(entry))}
                    </Facts>
                  </ListRow>
                )}
              </FirstRows>
            </>
          )}
        </SlotView>
      </Section>
    </div>
  )
}
