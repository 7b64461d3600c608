import { stripMarkdown } from '../../../common/notes/note-text.ts'
import { isSummaryFinished } from '../../../common/summary/summary-text.ts'

/** Stands for a summary that is still being written; no readable text equals it. */
export const SUMMARY_PENDING = '\0summary-pending'

/** What a meeting's summary says first, without Markdown. */
export function summaryExcerpt(summary: string | null | undefined): string | null {
  const text = summary?.trim() ?? ''
  if (!text) return null
  if (!isSummaryFinished(text)) return SUMMARY_PENDING
  const [first = ''] = text.split(/^#{1,6}\s.*$/m).filter(section => section.trim())
  return first.split('\n').map(stripMarkdown).join('\n').trim() || null
}
