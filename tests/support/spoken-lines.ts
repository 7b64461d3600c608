/*
 * Builds transcript lines with exact, predictable times, so a test need only state who speaks and
 * when.
 */
import type { Utterance } from '../../common/meeting.ts'

/** A final line whose words share its time evenly. */
export function line(speaker: number, start: number, end: number, text = 'word', channel = 1): Utterance {
  const spoken = text.split(' ')
  // Three words between 0 and 6 seconds get 2 seconds each, so the second runs from 2 to 4.
  const each = (end - start) / spoken.length
  const words = spoken.map((word, i) => ({
    word,
    punctuated_word: word,
    start: start + i * each,
    end: start + (i + 1) * each,
    confidence: 1,
    speaker,
    language: 'en',
    sp: true,
  }))
  return {
    id: `at${start}`,
    speaker_id: speaker,
    channel,
    text,
    start,
    end,
    language: 'en',
    confidence: 1,
    is_final: true,
    words,
  }
}

/** Ten seconds for each. */
export function turns(...speakers: number[]): Utterance[] {
  return speakers.map((speaker, i) => line(speaker, i * 10, i * 10 + 10))
}
