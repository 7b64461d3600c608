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
