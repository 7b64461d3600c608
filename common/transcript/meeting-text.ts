import type { MeetingData, StoredLine } from '../meeting.ts'
import { type LanguageShare, languageMix } from '../meeting-notes/language-mix.ts'

/**
 * A meeting as pages read and correct it: without the times of single words. They are nine tenths of a transcript,
 * and receiving those of a long meeting would stop the window for a moment.
 */
export interface MeetingText extends MeetingData {
  /** Counted from the words. */
  languageMix: LanguageShare[]
}

export function meetingText(meeting: MeetingData): MeetingText {
  const { utterances, metadata } = meeting
  return {
    ...meeting,
    utterances: utterances.map(withoutWords),
    languageMix: languageMix(utterances, metadata.languages_detected),
  }
}

export function withoutWords({ words: _stored, ...line }: StoredLine): StoredLine {
  return line
}

/** Whether the same people say the same, whatever else is noted of the lines. */
export function haveSameWording(a: readonly StoredLine[], b: readonly StoredLine[]): boolean {
  return (
    a.length === b.length &&
    a.every(({ speaker_id, start, text }, i) => {
      const other = b[i]
      return other?.speaker_id === speaker_id && other.start === start && other.text === text
    })
  )
}

/** Gives corrected lines their words back; those of a line that changed its speaker follow it. */
export function withStoredWords(lines: StoredLine[], stored: StoredLine[]): StoredLine[] {
  return lines.map((line, i) => {
    const { start, end, words, speaker_id } = stored[i] ?? {}
    if (line.words || !words || start !== line.start || end !== line.end) return line
    const speaker = line.speaker_id
    return { ...line, words: speaker === speaker_id ? words : words.map(word => ({ ...word, speaker })) }
  })
}

/**
 * Corrected lines together with what became of the others since the user saw them as `shown`. `isConflict` when one line
 * was changed by both. Null when lines came or went, so that nothing tells which belong together.
 */
export function withOtherCorrections(
  lines: StoredLine[],
  shown: StoredLine[],
  stored: StoredLine[],
): { lines: StoredLine[]; isConflict: boolean } | null {
  const haveSameTimes = (others: StoredLine[]) =>
    others.length === shown.length &&
    others.every(({ start, end }, i) => start === shown[i]?.start && end === shown[i]?.end)
  if (!haveSameTimes(lines) || !haveSameTimes(stored)) return null
  let isConflict = false
  const united = lines.map((line, i) => {
    const [seen, other] = [shown[i] as StoredLine, stored[i] as StoredLine]
    if (haveSameWording([line], [seen])) return other
    isConflict ||= !haveSameWording([other], [seen]) && !haveSameWording([other], [line])
    return line
  })
  return { lines: united, isConflict }
}
