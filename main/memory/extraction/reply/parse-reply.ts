import { parseLlmJson, trimClip } from '../../../../common/language-model/model-json.ts'
import { EPISTEMICS, ITEM_KINDS, RELATION_TYPES } from '../../../../common/memory/records.ts'
import { isRecord, listOf } from '../../../../common/values.ts'
import { quoteFoundIn, spokenForm } from '../../prompts/quotes.ts'
import type { ExtractionWindow } from './windows.ts'

type Entry = Record<string, unknown>
type Lines = Pick<ExtractionWindow, 'utterances'>
type Quoted<Read extends (entry: Entry) => object | null> = NonNullable<ReturnType<Read>> & {
  evidence: VerifiedQuote[]
}

/** Words that were found in the transcript line which the model pointed to. */
export type VerifiedQuote = ReturnType<typeof verifiedEvidence>[number]
export type ExtractedItem = Quoted<typeof readItem> & {
  /** Of a role that was told with its job. */
  employerId?: string
}
export type ExtractedRelation = Quoted<typeof readRelation>
/** An earlier promise that was delivered or chased. */
export type CommitmentMention = Quoted<typeof readMention>
/** An earlier promise that nobody waits for any more. */
export type Withdrawal = Quoted<typeof readWithdrawal>
/** What the model found in a meeting or a note, after every quote was checked. Dates may be partial, or "now". */
export type ExtractionReply = ReturnType<typeof parseExtraction>

const minExtractionConfidence = 0.6

const LISTS = ['items', 'relations', 'people', 'projects', 'completions', 'reminders', 'gists'] as const

/**
 * For what replaces an earlier reading: fails unless the reply is a whole one. A refusal, an error or the beginning of
 * an answer would otherwise count as "nothing to remember". A reply that lists nothing is a good one.
 */
export function readExtraction(text: string, window: Lines): ExtractionReply {
  const reply = parseLlmJson(text, { whole: true })
  const lists = LISTS.map(name => reply?.[name]).filter(Array.isArray)
  const isEmpty = reply && Object.keys(reply).length === 0
  if (!isEmpty && !lists.some(list => list.length === 0 || list.some(isRecord)))
    throw new Error('The reply of the language model could not be read')
  return parseExtraction(text, window)
}

/** Keeps the entries of a reply that are well-formed and quote the window truly. Never fails, never repairs. */
export function parseExtraction(text: string, window: Lines) {
  const reply = parseLlmJson(text) ?? {}
  const quoted = <T>(list: unknown, most: number, read: (entry: Entry) => T | null) =>
    firstEntries(list, most).flatMap(entry => {
      const fields = read(entry)
      // a single quote may stand in the entry itself
      const evidence = fields ? verifiedEvidence(entry.evidence ?? entry, window) : []
      return fields && evidence.length ? [{ ...fields, evidence }] : []
    })
  // those with a P key were said in this meeting; see `readItemChanges`
  const earlier = (now: string) =>
    listOf(reply.earlier)
      .filter(isRecord)
      .filter(entry => oneOf([now], entry.now) && !/^P\d/i.test(String(entry.promise)))
      .map(entry => ({ ...entry, commitment: entry.promise }))
  return {
    items: quoted(reply.items, 80, readItem),
    relations: quoted(reply.relations, 40, readRelation),
    people: quoted(reply.people, 30, readPerson),
    // tells them from the people among the names of the other lists
    organizations: listOf(reply.organizations)
      .slice(0, 40)
      .flatMap(entry => trimClip(isRecord(entry) ? entry.name : entry, 120) ?? []),
    projects: quoted(reply.projects, 20, readProject),
    completions: quoted([...listOf(reply.completions), ...earlier('done')], 20, readMention),
    reminders: quoted([...listOf(reply.reminders), ...earlier('moved')], 20, readMention),
    withdrawn: quoted([...earlier('withdrawn'), ...earlier('taken_over')], 20, readWithdrawal),
    gists: firstEntries(reply.gists, 20).flatMap(entry => {
      const [speaker, gist] = [numberIn(entry.speaker), trimClip(entry.gist, 200)]
      return speaker !== null && gist ? [{ speaker, gist }] : []
    }),
  }
}

const UNMISTAKABLE_QUOTE = 30
const MOST_INTERRUPTIONS = 5

type Line = Lines['utterances'][number]

export function verifiedEvidence(entries: unknown, { utterances }: Lines) {
  return firstEntries([entries].flat(), 6).flatMap(entry => {
    const quote = trimClip(entry.quote, 300)
    const found = quote && quotedLine(quote, Math.round(numberIn(entry.u) ?? Number.NaN) - 1, utterances)
    if (!found) return []
    const { id, speakerId, label, start, end } = found.line
    return [{ utteranceId: id, speakerId, label, startSec: start, endSec: end, quote: found.quote }]
  })
}

function quotedLine(quote: string, at: number, lines: readonly Line[]): { line: Line; quote: string } | null {
  const holds = (line: Line | undefined) => line && quoteFoundIn(quote, line.text)
  // models miscount, mostly by one
  const around = [lines[at], lines[at - 1], lines[at + 1]]
  const near = around.find(holds)
  if (near) return { line: near, quote }
  for (const first of around) {
    const part = first && longestLineOf(quote, first, lines)
    if (part) return { line: part, quote: part.text.slice(0, 300) }
  }
  const [line, another] = quote.length >= UNMISTAKABLE_QUOTE ? linesWith(quote, lines).filter(holds) : []
  return line && !another ? { line, quote } : null
}

const spokenForms = new WeakMap<readonly Line[], string[]>()

/** A reply may hold hundreds of quotes that nobody said. */
function linesWith(quote: string, lines: readonly Line[]): Line[] {
  const forms = spokenForms.get(lines) ?? lines.map(({ text }) => spokenForm(text))
  spokenForms.set(lines, forms)
  const wanted = spokenForm(quote)
  return lines.filter((_, i) => forms[i]!.includes(wanted))
}

/** Of a sentence that goes on over others' "Mm" and "Yeah", the line with most of its words. */
function longestLineOf(quote: string, first: Line, lines: readonly Line[]): Line | undefined {
  const at = lines.indexOf(first)
  const spoken = lines
    .slice(at, at + 1 + MOST_INTERRUPTIONS)
    .filter(line => line.speakerId === first.speakerId)
  for (let count = 2; count <= spoken.length; count++) {
    const part = spoken.slice(0, count)
    const textFrom = (start: number) =>
      part
        .slice(start)
        .map(({ text }) => text)
        .join(' ')
    if (quoteFoundIn(quote, textFrom(0)) && !quoteFoundIn(quote, textFrom(1)))
      return part.reduce((longest, line) => (line.text.length > longest.text.length ? line : longest))
  }
}

export function normalizePartialDate(value: unknown): string | null {
  const text = trimClip(value, 40) ?? ''
  const [, year, month, day] =
    /(?<!\d)((?:19|20)\d\d)(?!\d)(?:[-/.年](\d{1,2})(?!\d)(?:[-/.月](\d{1,2})(?!\d))?)?/.exec(text) ?? []
  if (!year) return text.toLowerCase() === 'now' ? 'now' : null
  const two = (part: string | undefined) => String(part).padStart(2, '0')
  const isReal = (date: string) => new Date(date).toJSON()?.startsWith(date)
  return [`${year}-${two(month)}-${two(day)}`, `${year}-${two(month)}`].find(date => isReal(date)) ?? year
}

/** A key from the prompt, such as "C3"; models also write "c03" or 3. */
export function normalizeRef(value: unknown, letter: 'C' | 'K' = 'C'): string | null {
  const written = typeof value === 'number' ? String(value) : (trimClip(value, 12) ?? '')
  const digits = new RegExp(`^${letter}?(\\d{1,3})$`, 'i').exec(written)?.[1]
  return digits ? `${letter}${Number(digits)}` : null
}

function readItem(entry: Entry) {
  // models mix up the two lists: an "opinion" is a fact of that status
  const [status] = [entry.epistemic, entry.kind].flatMap(value => oneOf(EPISTEMICS, value) ?? [])
  const kind = oneOf(ITEM_KINDS, entry.kind) ?? (oneOf(EPISTEMICS, entry.kind) && 'fact')
  const statement = trimClip(entry.statement, 500)
  const subject = trimClip(entry.subject, 120)
  const confidence = Math.min(1, numberIn(entry.confidence) ?? 0.75)
  if (!kind || !statement || !subject || confidence < minExtractionConfidence) return null
  return {
    kind,
    epistemic: status ?? 'fact',
    subject,
    predicate: (trimClip(entry.predicate, 60) ?? kind).toLowerCase().replace(/\s+/g, '_'),
    statement,
    object: trimClip(entry.object, 300),
    owner: trimClip(entry.owner, 120),
    counterparty: trimClip(entry.counterparty, 120),
    due: normalizePartialDate(entry.due),
    project: trimClip(entry.project, 120),
    /** The key under which the prompt showed what another meeting said of the same thing: "K3". */
    known: normalizeRef(entry.known, 'K'),
    validFrom: normalizePartialDate(entry.valid_from),
    confidence,
  }
}

function readRelation(entry: Entry) {
  const type = oneOf(RELATION_TYPES, entry.type)
  const [from, to] = [trimClip(entry.from, 120), trimClip(entry.to, 120)]
  if (!type || !from || !to) return null
  return {
    from,
    to,
    type,
    role: trimClip(entry.role, 120),
    /** The key under which the prompt showed the former role. */
    known: normalizeRef(entry.known, 'K'),
    context: trimClip(entry.context, 120),
    validFrom: normalizePartialDate(entry.valid_from),
    validTo: normalizePartialDate(entry.valid_to),
  }
}

function readName(entry: Entry) {
  const name = trimClip(entry.name, 120)
  return name ? { name } : null
}

function readProject(entry: Entry) {
  const named = readName(entry)
  // what it was called until this meeting
  return named && { ...named, formerly: trimClip(entry.formerly, 120) }
}

function readPerson(entry: Entry) {
  const named = readName(entry)
  return named && { ...named, speaker: numberIn(entry.speaker), org: trimClip(entry.org, 120) }
}

function readMention(entry: Entry) {
  const statement = trimClip(entry.statement, 400)
  if (!statement) return null
  return {
    statement,
    owner: trimClip(entry.owner, 120),
    /** The key under which the prompt showed the promise: "C3". */
    ref: normalizeRef(entry.commitment),
    /** The new date of a promise that was moved. */
    due: normalizePartialDate(entry.due),
  }
}

function readWithdrawal(entry: Entry) {
  const mention = readMention({ ...entry, statement: entry.statement || entry.promise })
  // who does it instead
  return mention && { ...mention, by: trimClip(entry.by, 120) }
}

/** Whether an entry of "earlier" says that nobody waits for the promise any more. */
export const isOff = (now: unknown) => oneOf(['withdrawn', 'taken_over'], now) !== undefined

function firstEntries(list: unknown, most: number): Entry[] {
  return Array.isArray(list) ? list.slice(0, most).filter(isRecord) : []
}

function oneOf<T extends string>(allowed: readonly T[], value: unknown): T | undefined {
  const written = trimClip(value, 30)
    ?.toLowerCase()
    .replace(/[\s-]+/g, '_')
  return allowed.find(known => known === written)
}

/** Of 12, but also of "12", "u12" and "Speaker 12". */
function numberIn(value: unknown): number | null {
  const written = typeof value === 'number' || typeof value === 'string' ? String(value) : ''
  const found = /\d+(?:\.\d+)?/.exec(written)?.[0]
  return found === undefined ? null : Number(found)
}
