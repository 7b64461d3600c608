import { capitalised } from '../../../common/values.ts'
import type { Token } from '../recognition.ts'
import type { SpokenWord } from './words.ts'

/** Between sentences people, and synthetic voices, pause at least this long. */
export const SENTENCE_PAUSE_MS = 250
/** After this long nobody goes on with the sentence that was left open. */
const GIVEN_UP_MS = 1500

/** A pause after one of these is a search for words, not the end of a sentence. */
const LEADS_ON = new Set(
  `a an the my your his her its our their these those every
   and or but because if when while although whether than as
   of to in at for from with by about into between during without
   is are was were am has had i we they he she i'm we're you're they're i'll we'll very`.split(/\s+/),
)
const CAPITALS = new Set(
  `i monday tuesday wednesday thursday friday saturday sunday
   january february april june july august september october november december
   america american britain british china chinese europe european english france french german germany
   japan japanese london`.split(/\s+/),
)

export interface VoicedWord extends SpokenWord {
  speaker: number
}

/** The recogniser knows no writing: sentences are told from pauses, names from a short list. */
export function writeSentences(
  words: readonly VoicedWord[],
  /** The final word before these. */
  before: VoicedWord | undefined,
  isFinal: boolean,
): Token[] {
  return words.map((word, index) => {
    const previous = words[index - 1] ?? before
    const written =
      beginsSentence(word, previous) || hasCapital(word.text) ? capitalised(word.text) : word.text
    return {
      text: ` ${written}${endsSentence(word) ? '.' : ''}`,
      // words of two stretches may overlap a little
      start_ms: Math.max(word.startMs, previous?.endMs ?? 0),
      end_ms: word.endMs,
      // the decoder has none for its guesses
      ...(isFinal ? { confidence: Math.round(word.confidence * 100) / 100 } : {}),
      speaker: String(word.speaker + 1),
      language: 'en',
      is_final: isFinal,
      is_stand_in: true,
    }
  })
}

function beginsSentence(word: VoicedWord, previous: VoicedWord | undefined): boolean {
  return (
    !previous ||
    endsSentence(previous) ||
    previous.speaker !== word.speaker ||
    word.startMs - previous.endMs > GIVEN_UP_MS
  )
}

function endsSentence({ text, pauseMs }: VoicedWord): boolean {
  return pauseMs >= SENTENCE_PAUSE_MS && !LEADS_ON.has(text)
}

function hasCapital(text: string): boolean {
  return CAPITALS.has(text.replace(/'.*$/, ''))
}
