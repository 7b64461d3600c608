import { isSummaryFinished } from '../../../common/summary/summary-text.ts'

/** Stands for a summary that is still being written; no readable text equals it. */
export const SUMMARY_PENDING = '\0summary-pending'

/** What a meeting's summary says first, without Markdown. */
export function summaryExcerpt(summary: string | null | undefined): string | null {
  const text = summary?.trim() ?? ''
  if (!text) return null
  if (!isSummaryFinished(text)) return SUMMARY_PENDING
  const [first = ''] = text.split(/^#{1,6}\s.*$/m).filter(section => section.trim())
  const plain = first
    .replace(/^\s*(?:[-*+]|\d+[.)])\s+/gm, '')
    .replace(/\[([^[\]]*)\]\((?:[^()]|\([^()]*\))*\)/g, '$1')
    .replace(/(\*\*|__)(.+?)\1/g, '$2')
    // only at word borders, so that snake_case and 2*3*4 stay
    .replace(/(?<![\p{L}\p{N}*_])([*_])([^*_\n]+)\1(?![\p{L}\p{N}*_])/gu, '$2')
    .replace(/`([^`]+)`/g, '$1')
  return plain.trim() || null
}
