/*
 * Lays out the overview page from slots that load separately, so one slow or failed load leaves
 * the other sections usable. The data comes down through the slots prop; no component here starts
 * a request. Activity draws on two slots, overview for the figures and weekly bars and usage for
 * the teams, and the overview slot feeds LogPanels as well. Opening a recent meeting leaves this
 * tree through the meeting store.
 */
import type { CompanyUsage } from '../../../../common/company/administration.ts'
import { Card } from '../../../kit/Card.tsx'
import layout from '../../../kit/layout.module.css'
import { shownName } from '../../../speakers/shown-name.ts'
import { useMeetingStore } from '../../../store/meeting-store.ts'
import { formatShortDate } from '../../../texts/short-date.ts'
import { shownTitle } from '../../../texts/shown-title.ts'
import { Facts, ListRow, Section, Stat } from '../../controls/Blocks.tsx'
import { formatMinutesShort, oneDecimal } from '../../controls/formatters.ts'
import frame from '../../controls/frame.module.css'
import { WeeklyBars } from '../../controls/Marks.tsx'
import { dotted, useCompanyTexts } from '../../controls/texts.ts'
import styles from '../admin.module.css'
import { DealPanels } from './DealPanels.tsx'
import { LogPanels } from './LogPanels.tsx'
import { FirstRows, SlotView } from './SlotView.tsx'
import type { OverviewSlots } from './use-overview.ts'

export function OverviewTab({ slots }: { slots: OverviewSlots }) {
  return (
    <div className={frame.sections}>
      <Activity slots={slots} />
      <RecentMeetings slot={slots.recent} />
      <DealPanels slots={slots} />
      <LogPanels slot={slots.overview} />
    </div>
  )
}

function Activity({ slots: { overview, usage } }: { slots: OverviewSlots }) {
  const { t, lang } = useCompanyTexts()
  // The last entry counts as this week, so activity has to run from old to new. The result is
  // undefined both before the load and for an empty list; figure tells the two apart.
  const thisWeek = overview.data?.activity.at(-1)
  // Without data the figure is '…', so that a load under way doesn't look like a quiet week. Once
  // there is data, the default turns a missing week into 0.
  const figure = (value = 0) => (overview.data ? value : '…')
  return (
    <Section title={t('company.admin.activity')}>
      <Card className={layout.stats}>
        <Stat label={t('company.admin.activeWeek')} value={figure(thisWeek?.active_people)} />
        <Stat label={t('company.admin.meetingsWeek')} value={figure(thisWeek?.meetings)} />
        <Stat
          label={t('company.admin.questions7')}
          value={figure(overview.data?.auditHighlights.last7Days.ai_questions)}
        />
      </Card>
      <div className={layout.columns} style={{ gap: 8 }}>
        <Card className={layout.lines}>
          <Facts>{t('company.admin.perWeek')}</Facts>
          <SlotView slot={overview}>
            {({ activity }) => (
              <WeeklyBars
                weeks={activity}
                label={({ week, meetings, hours }) =>
                  `${formatShortDate(week, lang)}: ${meetings} · ${oneDecimal(hours)} h`
                }
              />
            )}
          </SlotView>
        </Card>
        <Card className={layout.lines}>
          <Facts>{t('company.admin.byTeam')}</Facts>
          <SlotView slot={usage}>{({ by_team }) => <TeamBars teams={by_team} />}</SlotView>
        </Card>
      </div>
    </Section>
  )
}

function TeamBars({ teams }: { teams: CompanyUsage['by_team'] }) {
  // Bars are relative to the busiest team: with 12, 3 and 0 meetings the scale is 12 and the
  // widths are 100%, 25% and 0%. The 1 keeps the scale above zero when no team has met, where 0 /
  // 0 would give NaN as a width.
  const scale = Math.max(1, ...teams.map(team => team.meetings_30d))
  return teams.map(({ team_id, name, meetings_30d }) => (
    <div key={team_id} className={styles.teamBar} title={`${name}: ${meetings_30d}`}>
      <span className={layout.oneLine}>{name}</span>
      <span style={{ width: `${(100 * meetings_30d) / scale}%` }} />
      <span>{meetings_30d}</span>
    </div>
  ))
}

/**
 * Passes no limit to FirstRows, so all meetings in the slot are listed, each with at most its
 * first four participants. The store is read through getState on the click, which spares this list
 * a subscription and a new render with each change of the store.
 */
function RecentMeetings({ slot }: { slot: OverviewSlots['recent'] }) {
  const { t, lang } = useCompanyTexts()
  return (
    <Section title={t('company.admin.recentTitle')}>
      <SlotView slot={slot}>
        {meetings => (
          <FirstRows rows={meetings} empty={t('company.admin.recentEmpty')}>
            {({ id, title, date, durationSeconds, participants, gist, followUps }) => (
              <ListRow
                title={shownTitle(title)}
                onOpen={() => useMeetingStore.getState().openMeetingReview(id, 'company-admin')}
              >
                <Facts>
                  {dotted(
                    formatShortDate(date, lang),
                    formatMinutesShort(durationSeconds, lang),
                    participants.slice(0, 4).map(shownName).join(', '),
                  )}
                </Facts>
                {gist && <span className={layout.soft}>{gist}</span>}
                {followUps.map(text => (
                  <Facts key={text}>{t('company.admin.followUp', { text })}</Facts>
                ))}
              </ListRow>
            )}
          </FirstRows>
        )}
      </SlotView>
    </Section>
  )
}
