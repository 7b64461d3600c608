import type { MeetingSpeaker, StoredLine } from '../meeting.ts'
import { IN_WORD } from '../scripts.ts'
import { nextSpeakerId, nextSpeakerLabel } from '../speakers/speaker-labels.ts'
import { escapeRegExp } from '../values.ts'

/** Whether the user corrected the line, so that no run may replace it unasked. */
export function isCorrected({ textEdited, speakerEdited }: StoredLine): boolean {
  return Boolean(textEdited || speakerEdited)
}

/** The same list when there is no such line. */
export function setLineText<Line extends StoredLine>(lines: Line[], index: number, text: string): Line[] {
  const line = lines[index]
  return line ? lines.with(index, withText(line, text)) : lines
}

function withText<Line extends StoredLine>(line: Line, text: string): Line {
  // the translation was made from the old text
  const { translation: _outdated, ...plain } = line
  return { ...plain, text, textEdited: true } as Line
}

/** The same list when the line is that speaker's already. */
export function setLineSpeaker<Line extends StoredLine>(
  lines: Line[],
  index: number,
  speakerId: number,
): Line[] {
  const line = lines[index]
  if (!line || line.speaker_id === speakerId) return lines
  return lines.with(index, assignedByHand(line, speakerId))
}

export function assignedByHand<Line extends StoredLine>(line: Line, speakerId: number): Line {
  const assigned = { ...line, speaker_id: speakerId, speakerEdited: true }
  return line.words
    ? { ...assigned, words: line.words.map(word => ({ ...word, speaker: speakerId })) }
    : assigned
}

/**
 * The lines with what was corrected only in another copy of them. None is taken over when lines came or went, nor a
 * change to a speaker who isn't the same person in both.
 */
export function withCorrectionsOf(
  others: StoredLine[],
  lines: StoredLine[],
  isSameSpeaker: (speakerId: number) => boolean,
): StoredLine[] {
  const areSame = ({ start, end }: StoredLine, i: number) =>
    start === lines[i]?.start && end === lines[i]?.end
  if (others.length !== lines.length || !others.every(areSame)) return lines
  let united = lines
  for (const [i, { text, textEdited, speaker_id, speakerEdited }] of others.entries()) {
    const line = lines[i] as StoredLine
    if (textEdited && !line.textEdited) united = setLineText(united, i, text)
    if (speakerEdited && !line.speakerEdited && isSameSpeaker(speaker_id))
      united = setLineSpeaker(united, i, speaker_id)
  }
  return united
}

export interface LineCorrection {
  text?: string
  /** Absent when the line stays with its speaker. */
  speakerId?: number | 'new'
}

/** What the user's correction of a line changes; an emptied line keeps its text. Null when nothing is different. */
export function correctLine<Line extends StoredLine>(
  lines: Line[],
  speakers: MeetingSpeaker[],
  index: number,
  { text, speakerId }: LineCorrection,
): { lines: Line[]; speakers: MeetingSpeaker[] } | null {
  const wished = text?.trim()
  const worded = wished && wished !== lines[index]?.text ? setLineText(lines, index, wished) : lines
  if (speakerId === 'new' && lines[index]) {
    const added = { id: nextSpeakerId(speakers), label: nextSpeakerLabel(speakers) }
    return { lines: setLineSpeaker(worded, index, added.id), speakers: [...speakers, added] }
  }
  const corrected = typeof speakerId === 'number' ? setLineSpeaker(worded, index, speakerId) : worded
  return corrected === lines ? null : { lines: corrected, speakers }
}

/** Null when nothing is different, and undefined when the line isn't there any more. */
type EditedTranscript<Line> = { lines: Line[]; speakers: MeetingSpeaker[] } | null | undefined

/**
 * `correctLine` for a line as the user saw it when they began: meanwhile another device may have corrected it, or a run
 * may have replaced the transcript.
 */
function correctSeenLine<Line extends StoredLine>(
  lines: Line[],
  speakers: MeetingSpeaker[],
  seen: StoredLine,
  { text, ...correction }: LineCorrection,
): EditedTranscript<Line> {
  // what the user left as it was must not undo the other correction
  const wished = text === seen.text ? undefined : text
  if (wished === undefined && correction.speakerId === undefined) return null
  const sameTime = lines.flatMap((line, i) => (line.start === seen.start && line.end === seen.end ? i : []))
  const isUnchanged = (i: number) => lines[i]?.text === seen.text && lines[i]?.speaker_id === seen.speaker_id
  // lines without times of their own all have the same
  const index = sameTime.find(isUnchanged) ?? (sameTime.length === 1 ? sameTime[0] : undefined)
  if (index === undefined) return undefined
  return correctLine(lines, speakers, index, { ...correction, text: wished })
}

export interface FindOptions {
  caseSensitive?: boolean
  wholeWord?: boolean
}

/** Whether a text can be looked for as a whole word: only Latin script has such edges. */
export function hasWordEdges(text: string): boolean {
  return new RegExp(`^${IN_WORD}(?:.*${IN_WORD})?$`, 'su').test(text)
}

/** Finds the query as it is written, not as a pattern. */
function buildFindPattern(
  query: string,
  { caseSensitive = false, wholeWord = false }: FindOptions = {},
): RegExp | null {
  if (query === '') return null
  const literal = escapeRegExp(query)
  const source = wholeWord && hasWordEdges(query) ? `(?<!${IN_WORD})${literal}(?!${IN_WORD})` : literal
  return new RegExp(source, caseSensitive ? 'gu' : 'giu')
}

function countMatches(text: string | undefined, pattern: RegExp): number {
  return text?.match(pattern)?.length ?? 0
}

export function countTranscriptMatches(
  lines: readonly StoredLine[],
  query: string,
  options?: FindOptions,
): number {
  return replaceInTranscript([...lines], query, '', options).replacements
}

/** The first lines that a replacement would change. */
export function previewTranscriptReplace(
  lines: readonly StoredLine[],
  query: string,
  replacement: string,
  options?: FindOptions,
  limit = 8,
) {
  const pattern = buildFindPattern(query, options)
  if (!pattern) return []
  const found = lines.filter(({ text }) => countMatches(text, pattern) > 0).slice(0, limit)
  return found.map(({ id, speaker_id, text }) => ({
    utteranceId: id,
    speakerId: speaker_id,
    before: text,
    after: text.replace(pattern, () => replacement),
    matches: countMatches(text, pattern),
  }))
}

/** `changed` counts lines, `replacements` every place. */
export function replaceInTranscript<Line extends StoredLine>(
  lines: Line[],
  query: string,
  replacement: string,
  options?: FindOptions,
): { utterances: Line[]; replacements: number; changed: number } {
  const pattern = buildFindPattern(query, options)
  let replacements = 0
  let changed = 0
  if (!pattern) return { utterances: lines, replacements, changed }
  const utterances = lines.map(line => {
    const matches = countMatches(line.text, pattern)
    if (matches === 0) return line
    replacements += matches
    changed += 1
    return withText(
      line,
      line.text.replace(pattern, () => replacement),
    )
  })
  return { utterances, replacements, changed }
}

/** What the user corrects in a transcript: one line, or words wherever they stand. */
export type TranscriptEdit =
  | { seen: StoredLine; correction: LineCorrection }
  | { find: string; replacement: string; options: FindOptions }

export function editTranscript<Line extends StoredLine>(
  lines: Line[],
  speakers: MeetingSpeaker[],
  edit: TranscriptEdit,
): EditedTranscript<Line> {
  if ('seen' in edit) return correctSeenLine(lines, speakers, edit.seen, edit.correction)
  const { utterances, changed } = replaceInTranscript(lines, edit.find, edit.replacement, edit.options)
  return changed > 0 ? { lines: utterances, speakers } : null
}
