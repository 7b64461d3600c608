/*
 * Shows what a person is working on and their open action items, each tied to the meeting moments
 * behind it. The caller owns the query and passes in its state, which is turned into a failure,
 * loading or empty note, or into two cards. Citations and action items both lead to their source
 * through openMoment.
 */
import { CircleAlert } from 'lucide-react'
import { formatClock } from '../../../common/clock.ts'
import type { CompanyPersonDetail } from '../../../common/company/directory.ts'
import { Card } from '../../kit/Card.tsx'
import { Tag } from '../../kit/Chip.tsx'
import { CitationButton } from '../../kit/CitationButton.tsx'
import layout from '../../kit/layout.module.css'
import { formatShortDate } from '../../texts/short-date.ts'
import { shownTitle } from '../../texts/shown-title.ts'
import { momentLabel, openMoment } from '../chat/CitedAnswer.tsx'
import { Facts, Note, Progress } from '../controls/Blocks.tsx'
import { LinkButton } from '../controls/Marks.tsx'
import type { CompanyQuery } from '../controls/requests.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'

export function PersonInsights({ query: { data, error } }: { query: CompanyQuery<CompanyPersonDetail> }) {
  const { t, lang } = useCompanyTexts()
  // Failure is tested before missing data, since a failed query without data would otherwise show
  // as loading forever. Insights can also fail inside an answer that did arrive, hence the second
  // condition.
  if (error || data?.insightsError) return <Note>{t('company.person.insightsFailed')}</Note>
  if (!data) return <Progress>{t('company.person.insightsLoading')}</Progress>
  // The answer is there but has no insights; this return also makes the destructuring below
  // possible.
  if (!data.insights) return <Note>{t('company.person.insightsNone')}</Note>
  const { topics, actionItems, meetingsUsed } = data.insights
  return (
    <div className={layout.columns}>
      <Card className={layout.stack}>
        <Facts>{t('company.person.workingOn')}</Facts>
        {topics.length === 0 && <Note>{t('company.person.insightsNone')}</Note>}
        {topics.map(({ label, detail, citations }, index) => (
          <div key={index}>
            <p className={layout.strong}>{label}</p>
            <Note>
              {detail}
              {citations.map((citation, i) => (
                <CitationButton
                  key={i}
                  title={momentLabel(citation, t('company.chat.summaryCitation'))}
                  onClick={() => openMoment(citation)}
                >
                  {i + 1}
                </CitationButton>
              ))}
            </Note>
          </div>
        ))}
        <Facts>{t('company.person.basedOn', { n: meetingsUsed })}</Facts>
      </Card>
      <Card className={layout.stack}>
        <Facts>{t('company.person.actionItems')}</Facts>
        {actionItems.length === 0 && <Note>{t('company.person.noActions')}</Note>}
        {actionItems.map((item, index) => (
          <div key={index}>
            <p>{item.text}</p>
            <p className={`${layout.wrap} ${layout.small}`}>
              {item.due &&
                (item.overdue ? (
                  <Tag tone="warn" icon={CircleAlert}>
                    {t('company.person.overdue', { date: item.due })}
                  </Tag>
                ) : (
                  t('company.person.due', { date: item.due })
                ))}
              <LinkButton onClick={() => openMoment(item)}>
                {dotted(
                  shownTitle(item.meetingTitle),
                  formatShortDate(item.meetingDate, lang),
                  item.line !== null && formatClock(item.start),
                )}
              </LinkButton>
            </p>
          </div>
        ))}
      </Card>
    </div>
  )
}
