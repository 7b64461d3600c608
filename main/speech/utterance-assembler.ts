import type { Utterance } from '../../common/meeting.ts'
import {
  isSpoken,
  type LineContext,
  parseSpeakerIndex,
  type SttToken,
  tokensToLine,
  withdrawn,
} from './tokens.ts'

/** A longer silence of the same speaker begins a new line. */
const PAUSE_MS = 1200
/** After so much without even a guess, the line is over though nobody else has spoken. */
const SILENCE_MS = 3000
/**
 * Every reply tells the open line anew, as a whole. So whoever never pauses gets a new one too: after a
 * sentence, at worst after a word.
 */
const LONG_MS = 60_000
const TOO_LONG_MS = 120_000

interface Run {
  id: string
  speaker: number
  tokens: SttToken[]
  startMs: number
  endMs: number
}

/**
 * Cuts one connection's stream of tokens into transcript lines. What is settled but may still go on is shown as
 * an interim line, whose id the final line keeps.
 */
export class UtteranceAssembler {
  readonly #makeId: () => string
  readonly #context: LineContext
  #run: Run | null = null
  /** What the service may still change. */
  #guess: SttToken[] = []
  /** Whoever spoke last: pieces without a speaker are theirs. */
  #speaker = 0
  /** By speaker: the interim line that was answered last, and the id for lines with nothing settled yet. */
  #shown = new Map<number, Utterance>()
  readonly #interimIds = new Map<number, string>()

  constructor(makeId: () => string, context: LineContext) {
    this.#makeId = makeId
    this.#context = context
  }

  /**
   * Takes in one reply of the service, which has heard so much by now; the final lines come first. Among the interim
   * ones are empty lines in place of guesses that it has given up.
   */
  ingest(tokens: readonly SttToken[], heardMs = 0): { finals: Utterance[]; interims: Utterance[] } {
    const spoken = tokens.filter(isSpoken)
    const finals = spoken.filter(token => token.is_final).flatMap(token => this.#settle(token) ?? [])
    this.#guess = spoken.filter(token => !token.is_final)
    const isSilent = this.#run && !this.hasGuess && heardMs - this.#run.endMs > SILENCE_MS
    // the built-in recogniser settles a whole stretch at once, and who says the next one is open
    const isWhole = this.#run?.tokens[0]?.is_stand_in
    const ended = (isSilent || isWhole) && this.#closeRun()
    if (ended) finals.push(ended)
    return { finals, interims: this.#interims() }
  }

  /** Whether the service has heard words that it hasn't confirmed. */
  get hasGuess(): boolean {
    return this.#guess.length > 0
  }

  /**
   * The connection ends: what is settled becomes a final line. The guess doesn't, because the next connection hears it
   * again; without a next one, the line stays as it is shown.
   */
  flush({ isLast = false } = {}): Utterance | null {
    const shown = this.#openLines().find(line => line.id === this.#run?.id)
    this.#guess = []
    const settled = this.#closeRun()
    return isLast && shown ? { ...shown, is_final: true } : settled
  }

  /** The interim lines that consist of nothing but a guess. */
  guessedLines(): Utterance[] {
    return this.#openLines().filter(line => line.id !== this.#run?.id)
  }

  /** Returns the line that this token ended. */
  #settle(token: SttToken): Utterance | null {
    const speaker = parseSpeakerIndex(token.speaker, this.#speaker)
    const startMs = token.start_ms ?? this.#run?.endMs ?? 0
    const ended = this.#run && !goesOn(this.#run, speaker, startMs, token) ? this.#closeRun() : null
    this.#speaker = speaker
    this.#run ??= { id: this.#takeInterimId(speaker, token), speaker, tokens: [], startMs, endMs: startMs }
    this.#run.tokens.push(token)
    this.#run.endMs = token.end_ms ?? this.#run.endMs
    return ended
  }

  #closeRun(): Utterance | null {
    const run = this.#run
    this.#run = null
    if (!run) return null
    // the final line takes the place of the interim one: the next must be shown even if it says the same
    for (const [speaker, { id }] of this.#shown) if (id === run.id) this.#shown.delete(speaker)
    const line = tokensToLine(run.tokens, { ...run, isFinal: true }, this.#context)
    return line.text ? line : null
  }

  #interims(): Utterance[] {
    const interims = this.#openLines()
    const before = this.#shown
    this.#shown = new Map(interims.map(line => [line.speaker_id, line]))
    const open = new Set(interims.map(line => line.id))
    const givenUp = [...before.values()].filter(line => !open.has(line.id))
    for (const { speaker_id } of givenUp) this.#interimIds.delete(speaker_id)
    return [
      ...givenUp.map(withdrawn),
      ...interims.filter(line => before.get(line.speaker_id)?.text !== line.text),
    ]
  }

  /** One a speaker: what is settled and still open, followed by the service's guess. */
  #openLines(): Utterance[] {
    const lines = new Map<number, { id: string; tokens: SttToken[] }>()
    if (this.#run) lines.set(this.#run.speaker, { id: this.#run.id, tokens: [...this.#run.tokens] })
    let speaker = this.#speaker
    for (const token of this.#guess) {
      speaker = parseSpeakerIndex(token.speaker, speaker)
      const line = lines.get(speaker) ?? { id: this.#interimId(speaker), tokens: [] }
      line.tokens.push(token)
      lines.set(speaker, line)
    }
    return [...lines]
      .map(([speaker, { id, tokens }]) =>
        tokensToLine(tokens, { id, speaker, isFinal: false }, this.#context),
      )
      .filter(line => line.text)
  }

  /** The words were shown as a guess before: their line stays the same one. */
  #takeInterimId(speaker: number, { is_stand_in }: SttToken): string {
    // the built-in recogniser shows them under whoever spoke last
    const [shown = speaker] = is_stand_in ? this.#interimIds.keys() : []
    const id = this.#interimId(shown)
    this.#interimIds.delete(shown)
    return id
  }

  #interimId(speaker: number): string {
    const id = this.#interimIds.get(speaker) ?? this.#makeId()
    this.#interimIds.set(speaker, id)
    return id
  }
}

function goesOn(run: Run, speaker: number, startMs: number, token: SttToken): boolean {
  if (run.speaker !== speaker || startMs - run.endMs > PAUSE_MS) return false
  const lasted = startMs - run.startMs
  if (lasted <= LONG_MS) return true
  const before = run.tokens.at(-1)?.text ?? ''
  // "3." and "5" are one number
  const isSentence = /[。！？]\s*$/.test(before) || (beginsWord(token) && /[.!?]$/.test(before))
  return !isSentence && !(beginsWord(token) && lasted > TOO_LONG_MS)
}

function beginsWord({ text }: SttToken): boolean {
  return /^\s/.test(text)
}
