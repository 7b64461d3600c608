/** Instead of answering, the model may reply "<<OPEN: 2026-03-04 | title; …>>" to be given those meetings. */
import { localDay } from '../../../common/clock.ts'

const OPEN_REQUEST_LIMIT = 6

/** On a line of its own, which may follow "Let me open that meeting." and lack its end. */
const REQUEST = /^[ \t`*]*<<\s*OPEN\b\s*:?([\s\S]*?)(?:>>[`*]*|(?![\s\S]))/im

/** The requested meetings as "date | title"; null when the reply asks for none. */
export function parseOpenRequest(reply: string): string[] | null {
  const items = (REQUEST.exec(reply)?.[1] ?? '')
    .split(/[;\n]/)
    .map(item => item.trim())
    .filter(Boolean)
  return items.length > 0 ? items.slice(0, OPEN_REQUEST_LIMIT) : null
}

export function withoutOpenRequest(reply: string): string {
  return reply.replace(REQUEST, '').trim()
}

/** True while a line is an open request or may still become one. */
function mayBeOpenRequest(line: string): boolean {
  return /^[\s`*]*(?:<?$|<<\s*(?:OPEN|(?:O|OP|OPE)?$))/i.test(line)
}

/** Keeps what may be an open request of a streamed reply from the user. */
export function openRequestHolder(sink: (text: string) => void) {
  let held = ''
  let isInLine = false
  let hasShown = false
  const send = (text: string) => {
    if (text) sink(text)
    hasShown ||= text.trim() !== ''
  }
  return {
    push(piece: string): void {
      held += piece
      while (held && (isInLine || !mayBeOpenRequest(held))) {
        const end = held.indexOf('\n') + 1 || held.length
        isInLine = held[end - 1] !== '\n'
        send(held.slice(0, end))
        held = held.slice(end)
      }
    },
    /** For the end of a reply. What was shown in front of a request is parted from the answer to come. */
    end(isRequest: boolean): void {
      if (!isRequest) send(held)
      else if (hasShown) sink('\n\n')
    },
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
