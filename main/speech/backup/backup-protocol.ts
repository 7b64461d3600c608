/*
 * Translates between the backup provider's messages and the app's own transcript lines. One half
 * builds what is sent: the query that opens the stream and the control frames. The other reads a
 * result frame into a lane with its words, then maps these to a line on the meeting's clock.
 * Nothing here holds state; offsets, limits and the line's id come from the engine with each call.
 */
import type { TranscriptWord, Utterance } from '../../../common/meeting.ts'
import { CJK_OR_WIDE } from '../../../common/scripts.ts'
import { joinWords, needsSpaceBefore } from '../../../common/speech/word-spacing.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import type { LineContext } from '../tokens.ts'

export const KEEP_ALIVE = JSON.stringify({ type: 'KeepAlive' })
/**
 * On stopping, the engine sends this before `CLOSE_STREAM`, so that pending words are asked for
 * while the stream is still open.
 */
export const FINALIZE = JSON.stringify({ type: 'Finalize' })
export const CLOSE_STREAM = JSON.stringify({ type: 'CloseStream' })

export function backupSttQuery(model: string, languageHints: readonly string[]): string {
  // Hints are compared without case or blanks: 'en' and ' EN' make one language and are sent as
  // 'en'. Two different ones, or none, give 'multi'.
  const languages = [...new Set(languageHints.map(code => code.trim().toLowerCase()).filter(Boolean))]
  return new URLSearchParams({
    model,
    language: languages.length === 1 ? languages[0]! : 'multi',
    encoding: 'linear16',
    sample_rate: '16000',
    channels: '2',
    multichannel: 'true',
    interim_results: 'true',
    endpointing: '300',
    smart_format: 'true',
    punctuate: 'true',
    // the provider must not train on meetings
    mip_opt_out: 'true',
  }).toString()
}

interface BackupResult {
  /** 0 is the microphone, 1 the system's sound. */
  lane: 0 | 1
  isFinal: boolean
  words: Array<Record<string, unknown>>
}

/** Null for every frame that isn't a result. */
export function readBackupResult(frame: string): BackupResult | null {
  const message = parseJson(frame)
  if (!isRecord(message) || message.type !== 'Results') return null
  const first = (list: unknown): unknown => (Array.isArray(list) ? list[0] : undefined)
  const best = isRecord(message.channel) && first(message.channel.alternatives)
  // Any channel other than 1, even a missing one, counts as lane 0.
  return {
    lane: first(message.channel_index) === 1 ? 1 : 0,
    isFinal: Boolean(message.is_final),
    words: isRecord(best) && Array.isArray(best.words) ? best.words.filter(isRecord) : [],
  }
}

interface ResultContext extends LineContext {
  id: string
  /** The stretch of the meeting that is this connection's to write; other words are somebody else's. */
  fromSec: number
  /**
   * Exclusive, while `fromSec` is inclusive, so a word exactly on the boundary has one owner.
   */
  untilSec: number
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
const numberOr = (value: unknown, fallback: number) => (typeof value === 'number' ? value : fallback)

export function mapBackupResults(result: BackupResult, context: ResultContext): Utterance | null {
  const { id, offsetSec, inPerson, language, fromSec, untilSec } = context
  // Only the microphone of a meeting that isn't in person is speaker 0; in person, both lanes give
  // 1.
  const speaker = result.lane === 0 && !inPerson ? 0 : 1
  const words: TranscriptWord[] = []
  for (const given of result.words) {
    const text = textOf(given.punctuated_word) || textOf(given.word)
    const start = offsetSec + numberOr(given.start, 0)
    const end = offsetSec + numberOr(given.end, numberOr(given.start, 0))
    // A word across a boundary goes where its middle lies. With an offset of 120, a word from 1.2
    // to 1.6 has its middle at 121.4: it is dropped if `fromSec` is 121.5 and kept if it is 121.
    const middle = (start + end) / 2
    if (!text || middle < fromSec || middle >= untilSec) continue
    words.push({
      word: textOf(given.word) || text,
      punctuated_word: text,
      start,
      end,
      confidence: numberOr(given.confidence, 0),
      speaker,
      language: textOf(given.language) || (CJK_OR_WIDE.test(text) ? 'ja' : language),
      sp: needsSpaceBefore(words.at(-1)?.punctuated_word ?? '', text, words.length === 0),
    })
  }
  const [first] = words
  // No line without words: this covers silence as well as results wholly outside the stretch, and
  // keeps the average below from dividing by zero.
  if (!first) return null
  return {
    id,
    speaker_id: speaker,
    channel: speaker,
    text: joinWords(words),
    start: first.start,
    end: words.at(-1)!.end,
    language: first.language,
    confidence: words.reduce((sum, word) => sum + word.confidence, 0) / words.length,
    is_final: result.isFinal,
    words,
  }
}
