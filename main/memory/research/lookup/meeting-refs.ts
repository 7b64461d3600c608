import type { LookupSource } from '../../../../common/memory/lookup.ts'
import { JAPANESE } from '../../../../common/scripts.ts'
import { dayOf } from '../../db/times.ts'
import { CLOCK, parseClockTime } from './transcript-lines.ts'

export type MeetingRef = Pick<LookupSource, 'ref' | 'meetingId' | 'title' | 'date'>

export const CURRENT_REF = 'M0'

const CITATION = new RegExp(
  String.raw`\[(M\d+)(?:\s+(${CLOCK})(?:\s*(?:to|-|–|~|〜|から)\s*${CLOCK})?)?\]`,
  'g',
)

/** "[M1 0:10, 0:20; M2]" becomes "[M1 0:10][M1 0:20][M2]". */
export function separateCitations(answer: string): string {
  return answer.replace(/\[(M\d+[^\]\n]*)\]/g, (written, group: string) => {
    let ref = ''
    const citations = group.split(/[,;、]/).map(part => {
      ref = /M\d+/.exec(part)?.[0] ?? ref
      return `[${[ref, part.replace(ref, '').trim()].filter(Boolean).join(' ')}]`
    })
    return citations.every(citation => citation.replace(CITATION, '') === '') ? citations.join('') : written
  })
}

/** The short names ("M3") under which the model knows meetings during one lookup. */
export class MeetingRefs {
  readonly #refs = new Map<string, MeetingRef>()
  #count = 0

  setCurrent(meeting: Omit<MeetingRef, 'ref'>): void {
    this.#refs.set(CURRENT_REF, { ...meeting, ref: CURRENT_REF })
  }

  /** Gives the meeting a ref when it has none yet. */
  refOf({ meetingId, title, date }: Omit<MeetingRef, 'ref'>): string {
    const known = [...this.#refs.values()].find(meeting => meeting.meetingId === meetingId)
    if (known) return known.ref
    const ref = `M${++this.#count}`
    this.#refs.set(ref, { ref, meetingId, title, date })
    return ref
  }

  find(ref: string): MeetingRef | undefined {
    return this.#refs.get(ref.toUpperCase())
  }
}

/** The places in earlier meetings that the answer cites, each once. */
export function parseLookupSources(answer: string, refs: MeetingRefs): LookupSource[] {
  const sources = new Map<string, LookupSource>()
  for (const [, ref, clock] of answer.matchAll(CITATION)) {
    const meeting = refs.find(ref!)
    const atSec = parseClockTime(clock)
    if (meeting && ref !== CURRENT_REF) sources.set(`${ref} ${atSec}`, { ...meeting, atSec })
  }
  return [...sources.values()]
}

/** "The M2 chip" is none of our refs, but "the M2 meeting" is. */
const OTHER_MEANING =
  /\b(?:the|an?|this|that|new|our|your|my|his|her|their|its|\w+['’]s)\s+$|[\p{L}\p{N}-]$/iu
const MEETING_WORD = /^\s*(?:meeting|call|transcript|conversation|session|discussion|会議|ミーティング)/i

/** Refs mean nothing to the user: they become titles, dates and times. */
export function rewriteLookupCitations(answer: string, refs: MeetingRefs, question = ''): string {
  const cited = new Set([...answer.matchAll(CITATION)].map(([, ref]) => ref!).filter(ref => refs.find(ref)))
  const cite = (_: string, ref: string, clock?: string) => {
    const meeting = refs.find(ref)
    if (!meeting) return ''
    const name = ref === CURRENT_REF ? [meeting.title] : [meeting.title, dayOf(meeting.date)]
    const parts = [...(cited.size === 1 ? [] : name), clock].filter(Boolean)
    return parts.length > 0 ? `(${parts.join(', ')})` : ''
  }
  const name = (written: string, ref: string, separator: string, at: number, text: string) => {
    const title = refs.find(ref)?.title
    const isOther = OTHER_MEANING.test(text.slice(0, at)) && !MEETING_WORD.test(text.slice(at + ref.length))
    if (title === undefined || isOther || new RegExp(`\\b${ref}\\b`).test(question)) return written
    const near = text.slice(Math.max(0, at - title.length - 4), at + written.length + title.length + 16)
    const quoted = JAPANESE.test(answer) ? `「${title}」` : `“${title}”`
    return near.includes(title) ? '' : `${quoted}${separator}`
  }
  // bare refs first, as a title that the citations bring in may itself hold an "M1"
  const named = answer.replace(/(?<!\[)\b(M\d+)\b([,、]? *)/g, name)
  return named
    .replace(CITATION, cite)
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .trim()
}
