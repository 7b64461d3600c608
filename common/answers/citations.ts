/** Returns cite passages by key: [S1] is a search result, [H1] a passage of an earlier meeting, [N1] a note. */

export interface Citation {
  key: string
  meetingId: string
  meetingTitle: string
  meetingDate: string
  /** The first transcript line of the passage. */
  utteranceId: string | null
  startSec: number | null
  speakerLabel: string | null
  quote: string
}

/** What citing needs of a passage. Its text is transcript lines: "[12:05] Anna: words". */
export interface CitablePassage {
  meetingId: string
  meetingTitle: string
  meetingDate: string
  utteranceId: string | null
  startSec: number | null
  speakerLabels: readonly string[]
  text: string
}

/** A passage of an earlier meeting that the meeting chat was given, under its key "H" and a number. */
export interface HistoryPassage extends CitablePassage {
  key: string
}

const MAX_QUOTE_LENGTH = 300

const bracketed = (keys: readonly string[]) => keys.map(key => `[${key}]`).join('')

/** "(S1, S2)" becomes "[S1][S2]". */
export function normalizeSourceCitations(text: string | null | undefined): string {
  return (text ?? '').replace(/[([【]\s*S\d{1,3}(?:\s*[,;、]\s*S\d{1,3})*\s*[)\]】]/g, group =>
    bracketed(group.match(/S\d+/g)!),
  )
}

/** "(H1 and H2)" becomes "[H1][H2]", but only for known keys: "(H1)" may as well be a half-year. */
export function normalizeHistoryCitations(text: string, knownKeys: readonly string[]): string {
  return text.replace(/[([【]\s*H\d{1,3}(?:\s*(?:[,;、&]|and)\s*H\d{1,3})*\s*[)\]】]/g, group => {
    const keys = group.match(/H\d+/g)!
    return keys.every(key => knownKeys.includes(key)) ? bracketed(keys) : group
  })
}

export function passageKeysInOrder(text: string): string[] {
  return [...new Set(Array.from(text.matchAll(/\[([SHN]\d{1,3})\]/g), match => match[1]!))]
}

/** Cleans a model's answer: keys of passages it wasn't given go, and so do the keys of memory items. */
export function buildCitations(
  text: string,
  passages: ReadonlyMap<string, CitablePassage>,
): { answer: string; citations: Citation[] } {
  const answer = normalizeSourceCitations(text)
    .replace(/\[(S\d{1,3})\]/g, (written, key: string) => (passages.has(key) ? written : ''))
    .replace(/[ \t]?\[I\d{1,3}\]/g, '')
    .replace(/[ \t]+$/gm, '')
    .trim()
  const citations = passageKeysInOrder(answer)
    .filter(key => key.startsWith('S') && passages.has(key))
    .sort((a, b) => Number(a.slice(1)) - Number(b.slice(1)))
    .map(key => citationOf(key, passages.get(key)!))
  return { answer, citations }
}

function citationOf(key: string, passage: CitablePassage): Citation {
  const { meetingId, meetingTitle, meetingDate, utteranceId, startSec } = passage
  const firstLine = passage.text.split('\n', 1)[0]!
  const spoken = /^\[\d{1,2}:\d{2}(?::\d{2})?\]\s+([^:]+): *(.*)$/.exec(firstLine)
  const speakerLabel = spoken?.[1] ?? passage.speakerLabels[0] ?? null
  const quote = (spoken?.[2] ?? firstLine).slice(0, MAX_QUOTE_LENGTH)
  return { key, meetingId, meetingTitle, meetingDate, utteranceId, startSec, speakerLabel, quote }
}

interface Place {
  utteranceId?: string | null
  startSec?: number | null
}

/** Where the review page opens for a citation. */
export function citationTarget({ meetingId, utteranceId, startSec }: Place & { meetingId: string }) {
  return { meetingId, utteranceId: utteranceId || null, startSec: startSec ?? null }
}

/** The same for evidence, which need not come from a meeting. */
export function citationTargetOrNull(source: (Place & { meetingId?: string | null }) | null | undefined) {
  return source?.meetingId ? citationTarget({ ...source, meetingId: source.meetingId }) : null
}
