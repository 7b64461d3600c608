/*
 * Draws an answer's text with its citation marks, the chips of its sources and the number of
 * meetings searched. For a mark, `MarkdownView` hands back a key, `findCitedSource` looks it up
 * among the turn's citations, and the hit supplies the tooltip and the meeting to open. The text
 * shows while it streams, but chips and count wait until the turn is no longer pending. Marks and
 * chips share `citationTitle` and `openMoment`, so both describe and open a source in the same
 * way.
 */
import { formatClock } from '../../../common/clock.ts'
import {
  type CompanyCitation,
  citedSources,
  findCitedSource,
  normalizeCitations,
} from '../../../common/company/citations.ts'
import type { UiLanguage } from '../../../common/text-lookup.ts'
import { Chip } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'
import { formatShortDate } from '../../texts/short-date.ts'
import type { ChatTurn } from '../chat-turns.ts'
import { useCompanyStore } from '../company-store.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'
import styles from './chat.module.css'

type Moment = Pick<CompanyCitation, 'meetingId' | 'line' | 'start'>

/** A moment without a line is the meeting's summary. */
export function openMoment({ meetingId, line }: Moment): void {
  useCompanyStore.getState().openMeeting(meetingId, line, line === null)
}

export const momentLabel = ({ line, start }: Moment, summaryText: string) =>
  line === null ? summaryText : formatClock(start)

function citationTitle(citation: CompanyCitation, language: UiLanguage, summaryText: string): string {
  const { title, date, ownerName, speaker, text } = citation
  // An empty `speaker` makes the `&&` yield an empty string, which drops the name together with
  // its colon.
  return `${dotted(title, formatShortDate(date, language), ownerName, momentLabel(citation, summaryText))}\n${speaker && `${speaker}: `}${text}`
}

export function CitedAnswer({ turn: { content, citations, pending } }: { turn: ChatTurn }) {
  const { t, lang } = useCompanyTexts()
  return (
    <MarkdownView
      source={normalizeCitations(content)}
      isStreaming={pending}
      passageLabel={key => key.slice(1)}
      passageTitle={key => {
        // A key that matches no citation serves as its own title, and a click on it does nothing.
        const citation = findCitedSource(key, citations)
        return citation ? citationTitle(citation, lang, t('company.chat.summaryCitation')) : key
      }}
      onPassage={key => {
        const citation = findCitedSource(key, citations)
        if (citation) openMoment(citation)
      }}
    />
  )
}

export function CitationSources({ turn }: { turn: ChatTurn }) {
  const { t, lang } = useCompanyTexts()
  // `used` may be missing here, as a stopped answer has ended without it.
  const sources = turn.pending ? [] : citedSources(turn.content, turn.citations, turn.used)
  if (sources.length === 0) return null
  const summaryText = t('company.chat.summaryCitation')
  return (
    <div className={layout.wrap}>
      <span className={layout.small}>{t('company.chat.sources')}</span>
      {sources.map(source => (
        <Chip
          key={source.n}
          className={styles.source}
          title={citationTitle(source, lang, summaryText)}
          aria-label={`${t('company.chat.openCitation')}: ${source.title}`}
          onClick={() => openMoment(source)}
        >
          <span>{source.n}</span>
          <span className={layout.oneLine}>{source.title}</span>
          <span>{dotted(formatShortDate(source.date, lang), momentLabel(source, summaryText))}</span>
        </Chip>
      ))}
    </div>
  )
}

export function SearchedCount({ turn }: { turn: ChatTurn }) {
  const { t } = useCompanyTexts()
  // Zero is treated like a missing count, so "0 meetings" is not shown.
  if (turn.pending || !turn.meetingsSearched) return null
  return <p className={layout.small}>{t('company.chat.searched', { n: turn.meetingsSearched })}</p>
}
