/** Instead of answering, the model may reply "<<OPEN: 2026-03-04 | title; …>>" to be given those meetings. */
import { localDay } from '../../../common/clock.ts'

const OPEN_REQUEST_LIMIT = 6

/** The requested meetings as "date | title"; null when the reply is no open request. */
export function parseOpenRequest(reply: string): string[] | null {
  const list = /^\s*<<\s*OPEN\s*:?([\s\S]*?)>>/i.exec(reply)?.[1] ?? ''
  const items = list
    .split(/[;\n]/)
    .map(item => item.trim())
    .filter(Boolean)
  return items.length > 0 ? items.slice(0, OPEN_REQUEST_LIMIT) : null
}

/** True while the start of a reply is an open request or may still become one. */
function mayBeOpenRequest(start: string): boolean {
  return /^\s*(?:<?$|<<\s*(?:OPEN|(?:O|OP|OPE)?$))/i.test(start)
}

/** Keeps a streamed reply from the user until it is sure to be no open request. */
export function openRequestHolder(sink: (text: string) => void) {
  let held: string | null = ''
  const release = () => {
    if (held) sink(held)
    held = null
  }
  return {
    push(piece: string): void {
      if (held === null) return sink(piece)
      held += piece
      if (!mayBeOpenRequest(held)) release()
    },
    /** For the end of a reply that was no open request after all. */
    release,
  }
}

/** For each item the meeting of its date whose title shares most words with it. */
export function matchOpenRequests<M extends { title: string; date: string }>(
  items: readonly string[],
  meetings: readonly M[],
  limit = OPEN_REQUEST_LIMIT,
): M[] {
  const chosen: M[] = []
  for (const item of items) {
    const date = /\d{4}-\d{2}-\d{2}/.exec(item)?.[0] ?? ''
    const title = item.replace(date, '')
    const [best] = meetings
      .filter(meeting => localDay(meeting.date).startsWith(date) && !chosen.includes(meeting))
      .map(meeting => ({ meeting, overlap: wordOverlap(title, meeting.title) }))
      .sort((a, b) => b.overlap - a.overlap)
    if (best && (date || best.overlap > 0)) chosen.push(best.meeting)
  }
  return chosen.slice(0, limit)
}

function wordOverlap(a: string, b: string): number {
  const wordsOf = (text: string) =>
    new Set(
      text
        .toLowerCase()
        .split(/[^\p{L}\p{N}]+/u)
        .filter(word => word.length > 1),
    )
  const known = wordsOf(b)
  return [...wordsOf(a)].filter(word => known.has(word)).length
}
