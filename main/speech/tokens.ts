import type { TranscriptWord, Utterance } from '../../common/meeting.ts'
import { normalizeProductName } from '../../common/speech/product-name.ts'

/** A piece that the speech service recognised: a word, a part of one, or punctuation. */
export interface SttToken {
  /** Begins with a space where a new word begins, in scripts that have spaces. */
  text: string
  /** From the first byte of the connection, or of the file. */
  start_ms?: number
  end_ms?: number
  confidence?: number
  /** Counted from "1"; absent when unknown. */
  speaker?: string
  language?: string
  /** False for the service's present guess, which its next reply replaces. */
  is_final?: boolean
  /** A rough recogniser wrote it, because there is no key for a real service. */
  is_stand_in?: boolean
  translation_status?: string
}

export interface LineContext {
  /** For pieces whose language the service didn't tell. */
  language: string
  /** Everybody sat in one room: no voice is known to be the user's. */
  inPerson: boolean
  /** Where in the recording the service began to listen. */
  offsetSec: number
}

const MARKERS = ['<end>', '<fin>']

/** What was said, blanks between words included; the service also sends marks of its own, and translations. */
export function isSpoken({ text, translation_status }: SttToken): boolean {
  return text !== '' && translation_status !== 'translation' && !MARKERS.includes(text.trim())
}

/** From 0, while the service counts from "1". */
export function parseSpeakerIndex(speaker: string | undefined, fallback: number): number {
  const number = Number.parseInt(speaker ?? '', 10)
  return number >= 1 ? number - 1 : fallback
}

function tokensToWords(
  tokens: readonly SttToken[],
  speaker: number,
  { language, offsetSec }: Pick<LineContext, 'language' | 'offsetSec'>,
): TranscriptWord[] {
  const words: TranscriptWord[] = []
  let spaceBefore = true
  for (const token of tokens) {
    const word = token.text.trim()
    if (word) {
      words.push({
        word,
        punctuated_word: word,
        start: seconds(token.start_ms) + offsetSec,
        end: seconds(token.end_ms) + offsetSec,
        confidence: typeof token.confidence === 'number' ? token.confidence : 0,
        speaker,
        language: token.language || language,
        sp: spaceBefore || /^\s/.test(token.text),
      })
    }
    spaceBefore = !word
  }
  return words
}

/** One transcript line of what one speaker said. */
export function tokensToLine(
  tokens: readonly SttToken[],
  line: { id: string; speaker: number; isFinal: boolean },
  context: LineContext,
): Utterance {
  const words = tokensToWords(tokens, line.speaker, context)
  const text = tokens.map(token => token.text).join('')
  const start = words[0]?.start ?? context.offsetSec
  return {
    id: line.id,
    speaker_id: line.speaker,
    channel: line.speaker === 0 && !context.inPerson ? 0 : 1,
    text: normalizeProductName(text.replace(/\s+/g, ' ').trim()),
    start,
    end: words.at(-1)?.end ?? start,
    language: words[0]?.language ?? context.language,
    confidence: words.reduce((sum, word) => sum + word.confidence, 0) / (words.length || 1),
    is_final: line.isFinal,
    words,
    ...(tokens.some(token => token.is_stand_in) && { isStandIn: true }),
  }
}

function seconds(ms: number | undefined): number {
  return Number.isFinite(ms) ? Number(ms) / 1000 : 0
}

/** An empty final line, which takes the interim line of the same id off the page and adds nothing. */
export function withdrawn(line: Utterance): Utterance {
  return { ...line, text: '', words: [], end: line.start, is_final: true }
}
