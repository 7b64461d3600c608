import { History } from 'lucide-react'
import { useMemo } from 'react'
import type { HistoryPassage } from '../../common/answers/citations.ts'
import { takeLookupMarker } from '../../common/answers/lookup-marker.ts'
import { formatClock } from '../../common/clock.ts'
import { type CitationHandlers, MarkdownText } from '../answers/MarkdownText.tsx'
import { dotted, historyPassagePreview, type PassagePreviewItem } from '../answers/passage-preview.ts'
import { Chip } from '../kit/Chip.tsx'
import layout from '../kit/layout.module.css'
import { useMemoryStore } from '../memory/memory-store.ts'
import type { ChatEntry } from '../research/chat-thread.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import styles from './ChatMessages.module.css'
import { clipped } from './line-titles.ts'

const MAX_SOURCE_TITLE_CHARS = 36

interface ChatAnswerProps extends Pick<CitationHandlers, 'onCitation' | 'citationTitle'> {
  meetingId: string
  entry: ChatEntry
  onPreview: (passage: PassagePreviewItem) => void
}

export function ChatAnswer({ meetingId, entry, onPreview, ...lines }: ChatAnswerProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const passages = useHistoryPassages(meetingId, entry.id)
  const { content, lookup } = entry.message
  const passageHandlers: CitationHandlers | null = passages && {
    onPassage: key => {
      const passage = passages.get(key)
      if (passage) onPreview(historyPassagePreview(passage))
    },
    passageTitle: key => {
      const passage = passages.get(key)
      return passage && dotted(passage.meetingTitle, formatShortDate(passage.meetingDate, lang))
    },
  }
  if (!lookup) return <MarkdownText text={takeLookupMarker(content).text} {...lines} {...passageHandlers} />
  return (
    <>
      <p className={layout.status}>
        <History size={14} aria-hidden />
        {t('chat.lookupLabel')}
      </p>
      <MarkdownText text={content} {...lines} {...passageHandlers} />
      <div className={styles.chips}>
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
                speaker: null,
                text: quote ?? '',
              })
            }
          >
            {dotted(clipped(title, MAX_SOURCE_TITLE_CHARS), formatShortDate(date, lang), formatClock(atSec))}
          </Chip>
        ))}
      </div>
    </>
  )
}

/** By key: the passages that this answer was given, else all that are known for its meeting. */
function useHistoryPassages(meetingId: string, requestId: string): Map<string, HistoryPassage> | null {
  const own = useMemoryStore(store => store.historyByRequest[requestId])
  const extras = useMemoryStore(store => store.historyExtras[meetingId])
  const briefed = useMemoryStore(store => store.liveBundles[meetingId]?.relatedHistory)
  return useMemo(() => {
    if (!own?.length && !extras && !briefed) return null
    const passages = own?.length ? own : [...(extras ?? []), ...(briefed ?? [])]
    return new Map(passages.map(passage => [passage.key, passage]))
  }, [own, extras, briefed])
}
