/*
 * Lines pushed here go through the aligner, and whatever it returns goes to the listener at once.
 * Three things can free held lines: new runs, a change of the engine's state, and a regular tick
 * for those whose time has run out. When the engine is off from the start, nothing is subscribed
 * and each line passes straight through. At the end the engine finishes first, then the held lines
 * are flushed, and only then is the aligner turned off.
 */
import type { Utterance } from '../../../common/meeting.ts'
import type {
  EngineState,
  LabelListener,
  LabelSession,
  SpeakerLabeler,
} from '../../speech/speaker-labeler.ts'
import { SpeakerLabelAligner } from './label-aligner.ts'
import { type LiveSpeakerEngine, spread } from './live-speaker-engine.ts'
import type { SpeakerRun } from './speaker-timeline.ts'

/**
 * A line may thus stay up to about a quarter of a second longer than its hold time.
 */
const TICK_MS = 250

export function labelerOf(engine: LiveSpeakerEngine): SpeakerLabeler {
  return {
    prewarm: reason => engine.prewarm(reason),
    feed: batch => engine.feed(batch),
    start: listener => new LiveLabels(engine, listener),
  }
}

/** One meeting's use of the engine: lines go in, and come out with its speakers, or unchanged while it is off. */
export class LiveLabels implements LabelSession {
  readonly #engine: LiveSpeakerEngine
  readonly #listener: LabelListener
  readonly #aligner = new SpeakerLabelAligner()
  readonly #timer: NodeJS.Timeout | undefined

  constructor(engine: LiveSpeakerEngine, listener: LabelListener) {
    this.#engine = engine
    this.#listener = listener
    // The engine changes its state inside start, before the handlers below are attached, so the
    // listener is told the first state by hand.
    this.#aligner.state = engine.start()
    listener.state(this.#aligner.state)
    if (this.#aligner.state === 'off') return
    engine.on('runs', this.#onRuns).on('state', this.#onState)
    this.#timer = setInterval(() => this.#deliver(this.#aligner.tick()), TICK_MS)
  }

  push(line: Utterance): void {
    this.#deliver(this.#aligner.push(line))
  }

  /** Every line that was held is delivered before this resolves. */
  async stop(): Promise<void> {
    // The handlers stay attached during this wait, so the last runs still reach the timeline
    // before the flush.
    if (this.#aligner.state !== 'off') await this.#engine.stop()
    this.#end()
  }

  abandon(): void {
    if (this.#aligner.state !== 'off') this.#engine.abandon()
    this.#end()
  }

  /**
   * Runs once: the state it leaves behind makes a second call return early, and lines pushed
   * afterwards pass unchanged.
   */
  #end(): void {
    const aligner = this.#aligner
    if (aligner.state === 'off') return
    clearInterval(this.#timer)
    this.#engine.off('runs', this.#onRuns).off('state', this.#onState)
    // The flush must come before the state is set to off; in that state the held lines would leave
    // without the engine's speakers.
    this.#deliver(aligner.flushAll())
    aligner.state = 'off'
    if (aligner.waits.length === 0) return
    console.log(
      `[LiveSpeakers] finals held for the model ms ${spread(aligner.waits)}, relabeled after showing: ${aligner.relabeledCount}, never relabeled: ${aligner.provisionalCount}`,
    )
  }

  readonly #onRuns = (runs: SpeakerRun[], until: number): void => {
    this.#aligner.timeline.add(runs, until)
    this.#deliver(this.#aligner.tick())
  }

  readonly #onState = (state: EngineState): void => {
    // the held lines still need their labels when the engine has stopped
    if (state !== 'off') this.#aligner.state = state
    // On a failure this frees all held lines, and they reach the listener before the news of the
    // failure does.
    this.#deliver(this.#aligner.tick())
    this.#listener.state(state)
  }

  #deliver(lines: Utterance[]): void {
    for (const line of lines) this.#listener.line(line)
  }
}
