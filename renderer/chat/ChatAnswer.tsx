/*
 * Renders one answer as Markdown with citations that can be pressed, in one of two shapes. In a
 * plain answer a line number is first turned into the line's present number, while a passage key
 * opens a preview. An answer with a lookup has a label above it and its sources as chips below. A
 * chip builds a passage from the source's own fields, so it opens the same preview without a
 * stored citation.
 */
import { History } from 'lucide-react'
import type { Citation } from '../../common/answers/citations.ts'
import { takeLookupMarker } from '../../common/answers/lookup-marker.ts'
import { formatClock } from '../../common/clock.ts'
import type { ChatMessage } from '../../common/meeting.ts'
import { type CitationHandlers, MarkdownText } from '../answers/MarkdownText.tsx'
import { dotted } from '../answers/passage-preview.ts'
import { Chip } from '../kit/Chip.tsx'
import layout from '../kit/layout.module.css'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import { shownTitle } from '../texts/shown-title.ts'
import styles from './ChatMessages.module.css'
import { type CitableLines, clipped } from './citable-lines.ts'

const MAX_SOURCE_TITLE_CHARS = 36

interface ChatAnswerProps {
  message: ChatMessage
  isStreaming: boolean
  lines: CitableLines
  onCitation: (line: number) => void
  onPreview: (passage: Citation) => void
}

export function ChatAnswer({ message, isStreaming, lines, onCitation, onPreview }: ChatAnswerProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const { content, lookup, extras } = message
  const cited = new Map(extras?.citations?.map(citation => [citation.key, citation]))
  const lineNow = (line: number) => lines.numberNow(line, cited.get(String(line))?.startSec)
  const handlers: CitationHandlers = {
    onCitation: line => onCitation(lineNow(line)),
    citationTitle: line => lines.title(lineNow(line)),
    onPassage: key => {
      // A key without a stored passage has nothing to show, so pressing it does nothing.
      const passage = cited.get(key)
      if (passage) onPreview(passage)
    },
    passageTitle: key => {
      const passage = cited.get(key)
      return passage && dotted(shownTitle(passage.meetingTitle), formatShortDate(passage.meetingDate, lang))
    },
  }
  // Text that is still streaming may hold the lookup marker, which is stored away only when the
  // answer ends, so it is taken out at each render.
  if (!lookup)
    return <MarkdownText text={takeLookupMarker(content).text} isStreaming={isStreaming} {...handlers} />
  return (
    <>
      <p className={layout.status}>
        <History size={14} aria-hidden />
        {t('chat.lookupLabel')}
      </p>
      <MarkdownText text={content} {...handlers} />
      <div className={`${layout.chips} ${styles.chips}`}>
        {lookup.sources.map(({ meetingId, title, date, atSec, quote }, i) => (
          <Chip
            key={i}
            title={quote || title}
            onClick={() =>
              onPreview({
                key: `L${i + 1}`,
                meetingId,
                meetingTitle: title,
                meetingDate: date,
                utteranceId: null,
                startSec: atSec,
                speakerLabel: null,
                quote: quote ?? '',
              })
            }
          >
            {dotted(
              clipped(shownTitle(title), MAX_SOURCE_TITLE_CHARS),
              formatShortDate(date, lang),
              formatClock(atSec),
            )}
          </Chip>
        ))}
      </div>
    </>
  )
}
