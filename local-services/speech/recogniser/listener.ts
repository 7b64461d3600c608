import { BYTES_PER_MS, type Heard, type Token } from '../recognition.ts'
import { Speakers } from '../voices/speakers.ts'
import { type IsSpeech, NOTICED_AFTER, WINDOW, type Write } from './model.ts'
import { lengthOf, type Span, spreadWords, type Word } from './words.ts'

// lengths and places are in samples
const SECOND = 16_000
const SAMPLES_PER_MS = BYTES_PER_MS / 2
/** The model loses or repeats a first word that comes at once. */
const SILENCE_BEFORE = 0.3 * SECOND
/** Sound around speech that belongs to it. */
const MARGIN = { before: 0.2 * SECOND, after: 0.1 * SECOND }

// The model writes long stretches better than short ones, but their words must become final.
const PAUSE = 1.2 * SECOND
/** Once so much was spoken, a short pause is enough… */
const LONG = 4 * SECOND
const SHORT_PAUSE = 0.6 * SECOND
/** …and after this it ends at its widest pause. */
const LONGEST = 12 * SECOND
/** A pause after one of these is a search for words, though the model writes a full stop. */
const LEADS_ON =
  /\b(?:an?|the|this|these|my|your|his|her|its|our|their|and|or|but|because|if|when|that|than|as|to|of|in|at|for|from|with|by|about|into|is|are|was|were|will|would|should|could|can|have|has|i|we|they|he|she|very)\W*$/i
const SENTENCE_END = /(?<!\b(?:Mrs?|Ms|Dr))[.?!]$/
/** Nobody says more in a second. */
const MOST_LETTERS = 25

/** Turns the sound of one stream into written words: a guess while somebody speaks, final ones when a stretch ended. */
export class Listener {
  readonly #write: Write
  readonly #isSpeech: IsSpeech
  readonly #report: (heard: Heard) => void
  /** Nobody waits for a file's guesses, and its speakers are told apart best at its end. */
  readonly #isLive: boolean
  readonly #speakers = new Speakers()
  /** The sound that may still be needed. */
  #sound: { from: number; samples: Int16Array }[] = []
  /** Of a sample that came in two parts. */
  #half = Buffer.alloc(0)
  #heard = -SILENCE_BEFORE
  #checked = -SILENCE_BEFORE
  #isSpeaking = false
  /** Where somebody spoke in the present stretch, and in those that ended but aren't written down yet. */
  #open: Span[] = []
  #ended: Span[][] = []
  #guess: Token[] = []
  #guessed = 0
  /** If nothing more is said, the guess of a pause is final. */
  #written = { from: 0, to: 0, words: [] as Word[] }
  /** Nobody knows yet who said them. */
  #unnamed: Word[] = []
  #speaker = 0
  #work: Promise<void> | null = null
  #heardMs = 0
  #settledMs = 0

  constructor(write: Write, isSpeech: IsSpeech, report: (heard: Heard) => void, isLive: boolean) {
    this.#write = write
    this.#isSpeech = isSpeech
    this.#report = report
    this.#isLive = isLive
    this.#listen(new Int16Array(SILENCE_BEFORE))
  }

  feed(sound: Uint8Array): void {
    const bytes = Buffer.concat([this.#half, sound])
    const length = bytes.length & ~1
    this.#half = bytes.subarray(length)
    this.#listen(new Int16Array(new Uint8Array(bytes.subarray(0, length)).buffer))
    this.#tell([])
    this.#work ??= this.#catchUp().finally(() => {
      this.#work = null
    })
  }

  /** Resolves after the report with the last words. */
  async finish(): Promise<void> {
    const end = this.#heard
    // the detector takes only whole windows
    this.#listen(new Int16Array(WINDOW))
    this.#heard = end
    this.#isSpeaking = false
    const last = this.#open.at(-1)
    if (last) last.to = Math.min(last.to, end)
    this.#end(this.#open.length)
    await this.#work
    await this.#catchUp()
    this.#tell(this.#named())
  }

  /** What isn't written down yet would only hold up the other streams. */
  close(): void {
    this.#open = []
    this.#ended = []
  }

  #listen(samples: Int16Array): void {
    this.#sound.push({ from: this.#heard, samples })
    this.#heard += samples.length
    for (; this.#checked + WINDOW <= this.#heard; this.#checked += WINDOW) {
      const window = { from: this.#checked, to: this.#checked + WINDOW }
      this.#follow(this.#isSpeech(this.#soundOf(window)), window.to)
    }
    const needed = (this.#unnamed[0] ?? (this.#ended[0] ?? this.#open)[0])?.from ?? this.#checked
    const first = this.#sound.findIndex(({ from, samples }) => from + samples.length > needed - SECOND)
    this.#sound.splice(0, first)
  }

  #follow(isSpeech: boolean, now: number): void {
    if (isSpeech && !this.#isSpeaking) this.#open.push({ from: now - NOTICED_AFTER.start, to: now })
    const last = this.#open.at(-1)
    if (last && isSpeech) last.to = now
    else if (last && this.#isSpeaking) last.to = Math.max(last.from, now - NOTICED_AFTER.end)
    this.#isSpeaking = isSpeech
    if (!last) return
    const pause = lengthOf(this.#open) > LONG ? SHORT_PAUSE : PAUSE
    if (now - last.to >= pause && !LEADS_ON.test(this.#guess.at(-1)?.text ?? '')) this.#end(this.#open.length)
    else if (now - this.#open[0]!.from >= LONGEST) {
      if (isSpeech && this.#open.length === 1) this.#open = this.#cut(last)
      this.#end(widestPause(this.#open) || this.#open.length)
    }
  }

  /** Near its end, where it is quietest, since a word that is cut is lost or comes twice. */
  #cut({ from, to }: Span): Span[] {
    let cut = { at: 0, level: Number.POSITIVE_INFINITY }
    for (let at = to - 2.5 * SECOND; at < to - SECOND / 2; at += WINDOW) {
      const sound = this.#soundOf({ from: at - WINDOW, to: at + WINDOW })
      const level = sound.reduce((sum, sample) => sum + Math.abs(sample), 0)
      if (level < cut.level) cut = { at, level }
    }
    return [
      { from, to: cut.at - MARGIN.after },
      { from: cut.at + MARGIN.before, to },
    ]
  }

  #end(pieces: number): void {
    const stretch = this.#open.splice(0, pieces)
    if (stretch.length) this.#ended.push(stretch)
  }

  async #catchUp(): Promise<void> {
    while (this.#ended[0] || this.#isGuessDue()) {
      const stretch = this.#ended[0]
      if (!stretch) {
        await this.#guessOpen()
        continue
      }
      const words = await this.#wordsOf(stretch)
      const last = words.at(-1)
      // with a comma the model expects more, but nobody speaks on
      if (last && !this.#open.length) last.text = last.text.replace(/,$/, '.')
      this.#unnamed.push(...words)
      this.#ended.shift()
      this.#guess = []
      this.#tell(this.#isLive ? this.#named() : [])
    }
  }

  #named(): Token[] {
    const words = this.#unnamed.splice(0)
    if (!words[0]) return []
    const sound = this.#soundOf({ from: words[0].from, to: words.at(-1)!.to })
    const tokens = words.map(word => asToken(word, 0, true))
    const speakers = changedBetweenSentences(words, this.#speakers.of(sound, tokens))
    this.#speaker = speakers.at(-1)!
    return tokens.map((token, i) => ({ ...token, speaker: String(speakers[i]! + 1) }))
  }

  /** Once a second, in long stretches less often, and once in a pause. */
  #isGuessDue(): boolean {
    const [first] = this.#open
    const last = this.#open.at(-1)
    if (!this.#isLive || !first || !last) return false
    if (!this.#isSpeaking) return this.#written.to !== last.to
    const every = Math.max(SECOND, (last.to - first.from) / 4)
    return last.to - Math.max(first.from, this.#guessed) >= every
  }

  async #guessOpen(): Promise<void> {
    const speech = this.#open.map(piece => ({ ...piece }))
    const isSpeaking = this.#isSpeaking
    this.#guessed = this.#heard
    const words = await this.#wordsOf(speech)
    if (this.#ended.length) return
    // the newest words still change with every syllable
    this.#guess = (isSpeaking ? words.slice(0, -2) : words).map(word => asToken(word, this.#speaker, false))
    this.#tell([])
  }

  async #wordsOf(speech: Span[]): Promise<Word[]> {
    const place = { from: speech[0]!.from, to: speech.at(-1)!.to }
    const { from, to, words } = this.#written
    if (from === place.from && to === place.to) return words
    this.#written = { ...place, words: await this.#writeDown(speech) }
    return this.#written.words
  }

  async #writeDown(speech: Span[]): Promise<Word[]> {
    const sound = this.#soundOf({
      from: speech[0]!.from - MARGIN.before,
      to: speech.at(-1)!.to + MARGIN.after,
    })
    const text = withoutRepeats(await this.#write(sound), lengthOf(speech) / SECOND)
    const pause = widestPause(speech)
    if (text || !pause) return spreadWords(text, speech)
    // behind laughter the model can miss a whole sentence
    return [
      ...(await this.#writeDown(speech.slice(0, pause))),
      ...(await this.#writeDown(speech.slice(pause))),
    ]
  }

  #soundOf({ from, to }: Span): Int16Array {
    const sound = new Int16Array(to - from)
    for (const chunk of this.#sound) {
      const part = chunk.samples.subarray(Math.max(0, from - chunk.from), Math.max(0, to - chunk.from))
      if (part.length) sound.set(part, Math.max(0, chunk.from - from))
    }
    return sound
  }

  #tell(tokens: Token[]): void {
    const behind = this.#ended[0]?.[0]?.from
    // speech is noticed late, and what was told before still holds
    const settled = behind ?? this.#open[0]?.from ?? this.#heard - NOTICED_AFTER.start - WINDOW
    this.#heardMs = Math.max(this.#heardMs, msAt(behind ?? this.#heard))
    this.#settledMs = Math.max(this.#settledMs, msAt(settled))
    this.#report({ tokens: [...tokens, ...this.#guess], heardMs: this.#heardMs, settledMs: this.#settledMs })
  }
}

/** The places of words are only estimated, so a change of speaker may be off by two. Nobody loses a turn by this. */
function changedBetweenSentences(words: readonly Word[], speakers: readonly number[]): number[] {
  const heard = speakers.flatMap((speaker, i) => (i > 0 && speaker !== speakers[i - 1] ? [i] : []))
  const changes: number[] = []
  for (const [n, at] of heard.entries()) {
    const isBetween = (place: number) =>
      place > (changes.at(-1) ?? 0) &&
      place < (heard[n + 1] ?? words.length) &&
      SENTENCE_END.test(words[place - 1]!.text)
    changes.push([at, at - 1, at + 1, at - 2, at + 2].find(isBetween) ?? at)
  }
  return speakers.map((_, i) => speakers[heard[changes.findLastIndex(at => at <= i)] ?? 0]!)
}

/** How many pieces of speech lie before it; 0 without a pause. */
function widestPause(speech: readonly Span[]): number {
  const pauses = speech.slice(1).map(({ from }, i) => from - speech[i]!.to)
  return pauses.indexOf(Math.max(...pauses)) + 1
}

/** The model may write one thing over and over, or a sentence twice, which is then faster than anybody can speak. */
function withoutRepeats(text: string, seconds: number): string {
  const [, once] = /^(.+[.?!])(?: \1)+$/.exec(text) ?? []
  if (once && text.length > MOST_LETTERS * seconds) return once
  return text.replace(/(\b\S.*?)(?:\W+\1\b){3,}/i, '$1')
}

function asToken({ text, from, to }: Word, speaker: number, is_final: boolean): Token {
  return {
    text: ` ${text}`,
    start_ms: msAt(from),
    end_ms: msAt(to),
    speaker: String(speaker + 1),
    language: 'en',
    is_final,
    is_stand_in: true,
  }
}

function msAt(place: number): number {
  return Math.max(0, Math.round(place / SAMPLES_PER_MS))
}
