/** Returns cite passages by key: [S1] is a search result, [H1] a passage of an earlier meeting, [N1] a note. */
import { stemTokens } from '../search/full-text.ts'
import { tokenOverlap } from '../search/tokenize.ts'
import { type CitedClaim, claimScorer, type SpokenLine, secondsOfClock, spokenLines } from './cited-line.ts'

export interface Citation {
  key: string
  meetingId: string
  meetingTitle: string
  meetingDate: string
  /** The transcript line that was cited. */
  utteranceId: string | null
  startSec: number | null
  speakerLabel: string | null
  quote: string
}

/** What citing needs of a passage. Its text is transcript lines: "[12:05] Anna: words". */
interface CitablePassage extends Omit<Citation, 'key' | 'speakerLabel' | 'quote'> {
  speakerLabels: readonly string[]
  text: string
}

/** A passage of an earlier meeting that the meeting chat was given, under its key "H" and a number. */
export interface HistoryPassage extends CitablePassage {
  key: string
}

/** What was read out of passages before the answer was written, with the words that were said. */
interface FoundedClaim {
  claim: string
  keys: readonly string[]
  quote: string | null
}

const MAX_QUOTE_LENGTH = 300
const HIGHEST_KEY = 999

const bracketed = (keys: readonly string[]) => keys.map(key => `[${key}]`).join('')

const OPEN = '[[(【［（]'
const CLOSE = String.raw`[\])】］）]`
const TO_TIME = String.raw`(?:[^\p{L}\p{N}\])】］）]|\bat\b)+`
/** Keys in brackets, with times of lines: "S3 12:05, 12:40-12:55", "S3 at 12:05". Some models add "†source". */
function keyGroup(kinds: string, separators: string): RegExp {
  const key = String.raw`[${kinds}]\d{1,3}(?:${TO_TIME}\d{1,2}(?::\d{2}){1,2}\)?)*(?:†[\p{L}\p{N}-]*)?`
  return new RegExp(String.raw`${OPEN}\s*${key}(?:\s*(?:${separators})\s*${key})*\s*${CLOSE}`, 'gu')
}
const SOURCE_GROUP = keyGroup('SNI', String.raw`[,;、&–~〜-]|\band\b|と`)
// a range would lose the passages in its middle
const HISTORY_GROUP = keyGroup('H', '[,;、&]|and')
const KEY_PARTS = new RegExp(
  String.raw`([SNI])(\d+)(?:\s*[–~〜-]\s*\1(\d+)|${TO_TIME}(\d[\d:]*:\d{2}))?`,
  'gu',
)

/**
 * "(S1, N2)" becomes "[S1][N2]", and "[S1-S3]" all three. "(N1)" without a passage may as well be a road. A passage
 * keeps the first time that was written after its key: "[S3 12:05]".
 */
export function normalizeSourceCitations(text: string | null | undefined): string {
  return (text ?? '').replace(SOURCE_GROUP, group => {
    if (/^[(（]/.test(group) && !group.includes('S')) return group
    return bracketed(
      Array.from(group.matchAll(KEY_PARTS), ([, kind, first, last = first, clock]) =>
        clock && kind === 'S' ? `S${first} ${clock}` : keysBetween(kind!, Number(first), Number(last)),
      ).flat(),
    )
  })
}

/** A range as wide as no answer means it counts as its two ends. */
function keysBetween(kind: string, first: number, last: number): string[] {
  if (last <= first || last - first > 9) return [...new Set([first, last])].map(n => `${kind}${n}`)
  return Array.from({ length: last - first + 1 }, (_, i) => `${kind}${first + i}`)
}

/** "(H1 and H2)" becomes "[H1][H2]", but only for known keys: "(H1)" may as well be a half-year. */
export function normalizeHistoryCitations(text: string, knownKeys: readonly string[]): string {
  return text.replace(HISTORY_GROUP, group => {
    const keys = group.match(/H\d+/g)!
    return keys.every(key => knownKeys.includes(key)) ? bracketed(keys) : group
  })
}

export function passageKeysInOrder(text: string): string[] {
  return [...new Set(Array.from(text.matchAll(/\[([SHN]\d{1,3})\]/g), match => match[1]!))]
}

/** Each request numbers its passages anew, so the keys of an earlier answer would mean others. */
export function withoutPassageKeys(answer: string): string {
  return answer.replace(/[ \t]?\[[SHNI]\d{1,3}(?: [\d:]+)?\]/g, '')
}

/**
 * Cleans a model's answer: keys of passages it wasn't given go, and so do the keys of memory items. A citation
 * leads to the line that its claim rests on. Where an answer cites several lines of one passage, the further ones
 * get keys of their own.
 */
export function buildCitations(
  text: string,
  passages: ReadonlyMap<string, CitablePassage>,
  founded: readonly FoundedClaim[] = [],
): { answer: string; citations: Citation[] } {
  const cleaned = normalizeSourceCitations(text)
    .replace(/\[(S\d{1,3})(?: [\d:]+)?\]/g, (written, key: string) => (passages.has(key) ? written : ''))
    .replace(/[ \t]?\[I\d{1,3}\]/g, '')
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .trim()
  const numberOf = (key: string) => Number(key.slice(1))
  const citations = new Map<string, Citation>()
  const passageLines = new Map<string, ReturnType<typeof citedLines>>()
  let lastKey = Math.max(0, ...Array.from(passages.keys(), numberOf))

  const cite = ({ key, clock }: WrittenKey, claim: string): string => {
    const lines = passageLines.get(key) ?? citedLines(passages.get(key)!)
    passageLines.set(key, lines)
    const { line, citedAs } = lines.find(foundedClaim(claim, key, founded), clock)
    if (citedAs) return citedAs
    const own = citations.has(key) ? `S${++lastKey}` : key
    if (numberOf(own) > HIGHEST_KEY) return key
    lines.cited.set(line, own)
    citations.set(own, citationOf(own, passages.get(key)!, line))
    return own
  }
  const answer = cleaned
    .split('\n')
    .map(line =>
      citedGroups(line)
        .map(({ claim, before, keys }) => before + bracketed([...new Set(keys.map(key => cite(key, claim)))]))
        .join(''),
    )
    .join('\n')
  return { answer, citations: [...citations.values()].sort((a, b) => numberOf(a.key) - numberOf(b.key)) }
}

interface WrittenKey {
  key: string
  clock?: string
}

/** A line of an answer, cut after each run of passage keys. What it claims there stands before the keys, or else after. */
function citedGroups(line: string): Array<{ before: string; keys: WrittenKey[]; claim: string }> {
  // every second part is a run of keys
  const parts = line.split(/(\[S\d{1,3}(?: [\d:]+)?\](?:[ \t]*\[S\d{1,3}(?: [\d:]+)?\])*)/)
  const says = (text = '') => /[\p{L}\p{N}]/u.test(withoutPassageKeys(text))
  return parts.flatMap((before, i) => {
    if (i % 2) return []
    const keys = Array.from((parts[i + 1] ?? '').matchAll(/(S\d+)(?: ([\d:]+))?/g), ([, key, clock]) => ({
      key: key!,
      clock,
    }))
    return { before, keys, claim: says(before) ? before : (parts[i + 2] ?? '') }
  })
}

/** With the words that were quoted for it when the passages were read. */
function foundedClaim(text: string, key: string, founded: readonly FoundedClaim[]): CitedClaim {
  const terms = stemTokens(text)
  const [best] = founded
    .filter(({ keys }) => keys.includes(key))
    .map(claim => ({ ...claim, overlap: tokenOverlap(stemTokens(claim.claim), terms) }))
    .sort((a, b) => b.overlap - a.overlap)
  return { text: `${text} ${best?.claim ?? ''}`, quote: best?.quote }
}

/** Finds lines in a passage, and remembers under which keys they are cited. */
function citedLines(passage: CitablePassage) {
  const lines = spokenLines(passage.text)
  const score = claimScorer(lines)
  const cited = new Map<SpokenLine | undefined, string>()
  const opening = lines.find(({ startSec }) => startSec === Math.floor(passage.startSec ?? 0)) ?? lines[0]
  const find = (claim: CitedClaim, clock?: string): { line: SpokenLine | undefined; citedAs?: string } => {
    // the passage's own time, which stands above it, names no line
    const timed = clock && lines.find(line => line !== opening && line.startSec === secondsOfClock(clock))
    if (timed) return { line: timed, citedAs: cited.get(timed) }
    const scores = score(claim)
    const best = Math.max(0, ...scores)
    if (best === 0) return { line: opening, citedAs: [...cited.values()][0] }
    const equal = lines.filter((_, i) => scores[i] === best)
    const known = equal.find(line => cited.has(line))
    return { line: equal[0], citedAs: known && cited.get(known) }
  }
  return { cited, find }
}

function citationOf(key: string, passage: CitablePassage, line: SpokenLine | undefined): Citation {
  const { meetingId, meetingTitle, meetingDate, utteranceId, startSec, speakerLabels, text } = passage
  const opensPassage = !line || line.startSec === Math.floor(startSec ?? 0)
  return {
    key,
    meetingId,
    meetingTitle,
    meetingDate,
    utteranceId: opensPassage ? utteranceId : null,
    startSec: opensPassage ? startSec : line.startSec,
    speakerLabel: line?.speaker ?? speakerLabels[0] ?? null,
    quote: (line?.words ?? text.split('\n', 1)[0]!).slice(0, MAX_QUOTE_LENGTH),
  }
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
