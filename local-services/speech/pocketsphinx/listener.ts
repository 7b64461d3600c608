import { BYTES_PER_MS, type Heard, type Token } from '../recognition.ts'
import type { Decoder } from './library.ts'
import { SENTENCE_PAUSE_MS, type VoicedWord, writeSentences } from './sentences.ts'
import { Voices } from './voices.ts'
import { type SpokenWord, wordsOf } from './words.ts'

/** The newest words still change with every syllable; they are told once they are this old. */
const UNSETTLED_MS = 600
/** From here on a stretch ends at the next short pause… */
const LONG_MS = 4000
/** …and here in any case, so that its words become final and its memory free. */
const LONGEST_MS = 10_000
/** The decoder notices speech, and its end, only after a while. */
const NOTICE_MS = 300
/** A word that reaches this close to the end of a stretch isn't over. */
const CUT_MS = 200
const REMEMBERED_MS = 1500

/** Turns sound into written words: a guess while somebody speaks, final ones at the next pause. */
export class Listener {
  readonly #decoder: Decoder
  readonly #voices = new Voices()
  #heardMs = 0
  #settledMs = 0
  #isSpeaking = false
  #recent = Buffer.alloc(0)
  #lastFinal?: VoicedWord

  constructor(decoder: Decoder) {
    this.#decoder = decoder
  }

  feed(sound: Buffer): Heard {
    this.#voices.feed(sound, this.#heardMs)
    this.#decoder.feed(sound)
    this.#heardMs += sound.length / BYTES_PER_MS
    this.#recent = Buffer.concat([this.#recent, sound]).subarray(-REMEMBERED_MS * BYTES_PER_MS)
    const wasSpeaking = this.#isSpeaking
    this.#isSpeaking = this.#decoder.isSpeech
    if (this.#isSpeaking) return this.#goOn()
    if (wasSpeaking) return this.#report(this.#settle(true))
    this.#settledMs = Math.max(this.#settledMs, this.#heardMs - NOTICE_MS)
    return this.#report([])
  }

  finish(): Heard {
    return this.#report(this.#settle(true, true))
  }

  #goOn(): Heard {
    const words = wordsOf(this.#decoder.segments())
    const lengthMs = this.#heardMs - this.#settledMs
    const isPause = (words.at(-1)?.pauseMs ?? 0) >= SENTENCE_PAUSE_MS
    if (lengthMs > LONGEST_MS || (lengthMs > LONG_MS && isPause)) return this.#report(this.#settle(isPause))
    const told = words.filter(({ endMs }) => endMs <= this.#heardMs - UNSETTLED_MS)
    return this.#report(writeSentences(this.#withSpeakers(told, false), this.#lastFinal, false))
  }

  /** Makes the words of this stretch final and begins the next. */
  #settle(isPause: boolean, isEnd = false): Token[] {
    this.#decoder.end()
    const words = wordsOf(this.#decoder.segments())
    // somebody speaks on, or began to speak again before the pause was noticed
    const isCut = !isEnd && (words.at(-1)?.endMs ?? 0) > this.#heardMs - CUT_MS
    const cutWord = isCut ? words.pop() : undefined
    const last = words.at(-1)
    // the decoder leaves most of the last pause out
    if (last && isPause) last.pauseMs = Math.max(last.pauseMs, SENTENCE_PAUSE_MS)
    const nextMs = cutWord?.startMs ?? Math.max(last?.endMs ?? 0, this.#heardMs - NOTICE_MS)
    const again = Math.round(this.#heardMs - nextMs) * BYTES_PER_MS
    this.#decoder.start(again > 0 ? this.#recent.subarray(-again) : undefined)
    this.#isSpeaking = false
    this.#settledMs = nextMs
    const voiced = this.#withSpeakers(words, true)
    const tokens = writeSentences(voiced, this.#lastFinal, true)
    this.#lastFinal = voiced.at(-1) ?? this.#lastFinal
    return tokens
  }

  #withSpeakers(words: SpokenWord[], final: boolean): VoicedWord[] {
    const voiced: VoicedWord[] = []
    words.forEach((word, i) => {
      if (word.pauseMs < SENTENCE_PAUSE_MS && i < words.length - 1) return
      const stretch = words.slice(voiced.length, i + 1)
      const speaker = this.#voices.speakerOf(stretch[0]!.startMs, word.endMs, final)
      voiced.push(...stretch.map(each => ({ ...each, speaker })))
    })
    return voiced
  }

  #report(tokens: Token[]): Heard {
    return { tokens, heardMs: this.#heardMs, settledMs: this.#settledMs }
  }
}
