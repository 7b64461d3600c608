/*
 * Final lines are held until the timeline covers them or their time runs out, then labelled word
 * by word and split into one piece per stretch of a speaker. A line that leaves uncovered is also
 * kept as provisional, and is labelled afresh once the runs reach it. Interim lines are never
 * held; they get the best guess at hand. The owner sets the state, adds runs to the timeline and
 * calls tick regularly, because nothing here runs on a timer of its own.
 */
import type { Utterance } from '../../../common/meeting.ts'
import type { EngineState } from '../../speech/speaker-labeler.ts'
import { withSpeaker } from '../lines/word-groups.ts'
import { maxBy } from '../ranking.ts'
import { SpeakerTimeline } from './speaker-timeline.ts'
import { relabelWords, SERVICE_SPEAKER_OFFSET, splitBySpeaker, wordsSpeaker } from './word-labels.ts'

const HOLD_MS = 3000
/**
 * While the model is still loading no runs can come, so lines get more time before they are shown
 * without them.
 */
const STARTUP_HOLD_MS = 10_000
/** The model may still change its mind about the last moments it has heard. */
const COVER_MARGIN_SEC = 0.6
/**
 * A piece may end slightly after the next line starts and still count as earlier: for a start at
 * 4.0 s, ends up to 4.2 s qualify.
 */
const BEFORE_TOLERANCE_SEC = 0.2
const REMEMBERED_PIECES = 400

/**
 * Gives live lines the engine's speakers. The engine is slower than the speech service, so a final line waits a
 * little for it, and one that couldn't wait is labelled again later. Every method returns the lines to deliver now.
 */
export class SpeakerLabelAligner {
  state: EngineState = 'off'
  readonly timeline = new SpeakerTimeline()
  /** How long each final line was held, in milliseconds. */
  readonly waits: number[] = []
  relabeledCount = 0
  /**
   * Finals that have not been delivered yet, with the time at which each id was first held.
   */
  readonly #held = new Map<string, { line: Utterance; since: number }>()
  /**
   * Finals delivered before the runs covered them; they wait here for one relabelling.
   */
  readonly #provisional = new Map<string, Utterance>()
  /**
   * One speaker per word, by line id. An entry also marks the line as released before.
   */
  readonly #labels = new Map<string, number[]>()
  readonly #interimLast = new Map<string, number>()
  readonly #pieceIds = new Map<string, string[]>()
  /**
   * The order of insertion matters here: the entries at the front are the first to be forgotten.
   */
  readonly #released = new Map<string, { end: number; speaker: number }>()

  get provisionalCount(): number {
    return this.#provisional.size
  }

  push(line: Utterance): Utterance[] {
    if (this.#passesThrough) return [line]
    if (!line.is_final) return [this.#labelInterim(line)]
    if (!line.text) return [this.#takeBack(line)]
    // A final can come again with changed text, and the later relabelling must work on the newest
    // one.
    if (this.#provisional.has(line.id)) this.#provisional.set(line.id, line)
    if (this.#labels.has(line.id)) return this.#release(line)
    // A line that is pushed again keeps its first time, so repeated updates can't prolong its
    // wait.
    this.#held.set(line.id, { line, since: this.#held.get(line.id)?.since ?? Date.now() })
    return this.tick()
  }

  tick(): Utterance[] {
    return this.#settle(COVER_MARGIN_SEC, this.state === 'starting' ? STARTUP_HOLD_MS : HOLD_MS)
  }

  /**
   * No wait is shorter than minus infinity, so every held line leaves, and without a margin a line
   * counts as covered as soon as the runs reach its end.
   */
  flushAll(): Utterance[] {
    return this.#settle(0, Number.NEGATIVE_INFINITY)
  }

  /**
   * A failed engine that did produce runs doesn't pass lines through: its timeline still labels
   * what it can.
   */
  get #passesThrough(): boolean {
    return this.state === 'off' || (this.state === 'failed' && this.timeline.size === 0)
  }

  #settle(marginSec: number, holdMs: number): Utterance[] {
    const expectsRuns = this.state === 'on' || this.state === 'starting'
    const isCovered = (line: Utterance) => this.timeline.covered >= line.end + marginSec
    const lines: Utterance[] = []
    for (const { line, since } of this.#held.values()) {
      const waited = Date.now() - since
      // When no more runs are expected, as after a failure, lines leave without waiting.
      if (expectsRuns && !isCovered(line) && waited < holdMs) continue
      this.#held.delete(line.id)
      this.waits.push(waited)
      if (expectsRuns && !isCovered(line)) this.#provisional.set(line.id, line)
      lines.push(...this.#release(line))
    }
    // After a failure the lines already shown keep the labels they have.
    if (this.state === 'failed') this.#provisional.clear()
    // Lines made provisional in the loop above are uncovered, so they can't be relabelled in the
    // same pass.
    for (const line of this.#provisional.values()) if (isCovered(line)) lines.push(...this.#relabel(line))
    return lines
  }

  /**
   * The words decide first, then the speaker this line was last shown with, then whoever spoke
   * last. Without any of these the service's speaker is used, shifted so that it can't be mistaken
   * for one of the engine's.
   */
  #labelInterim(line: Utterance): Utterance {
    const speaker =
      wordsSpeaker(line.words, this.timeline) ?? this.#interimLast.get(line.id) ?? this.timeline.lastSpeaker()
    if (speaker !== undefined) this.#interimLast.set(line.id, speaker)
    return withSpeaker(line, speaker ?? line.speaker_id + SERVICE_SPEAKER_OFFSET)
  }

  /** A guess that the service gave up leaves at once, under the speaker whom it was shown with. */
  #takeBack(guess: Utterance): Utterance {
    const speaker = this.#interimLast.get(guess.id) ?? guess.speaker_id + SERVICE_SPEAKER_OFFSET
    this.#interimLast.delete(guess.id)
    return withSpeaker(guess, speaker)
  }

  #release(line: Utterance): Utterance[] {
    if (this.#passesThrough) return [line]
    const cached = this.#labels.get(line.id)
    // Labels belong to words by position, so they are reused only while the number of words is the
    // same. Otherwise the line is labelled again, with the speaker before it as context.
    const labels =
      cached?.length === line.words.length
        ? cached
        : relabelWords(line, this.timeline, this.#speakerBefore(line.start))
    this.#labels.set(line.id, labels)
    this.#interimLast.delete(line.id)
    const pieces = splitBySpeaker(line, labels)
    this.#pieceIds.set(
      line.id,
      pieces.map(({ id }) => id),
    )
    for (const { id, end, speaker_id } of pieces) {
      // Setting an existing key would leave it at its old place; deleting it first moves it to the
      // end, among the newest.
      this.#released.delete(id)
      this.#released.set(id, { end, speaker: speaker_id })
    }
    // Up to 400 entries the slice is empty; with 403 the first three are dropped.
    for (const id of [...this.#released.keys()].slice(0, -REMEMBERED_PIECES)) this.#released.delete(id)
    return pieces
  }

  #speakerBefore(start: number): number | undefined {
    const earlier = [...this.#released.values()].filter(({ end }) => end <= start + BEFORE_TOLERANCE_SEC)
    return maxBy(earlier, ({ end }) => end)?.speaker
  }

  /** Pieces that no longer exist are sent again empty, which takes them off the page. */
  #relabel(line: Utterance): Utterance[] {
    // The old ids must be read before the release below overwrites them.
    const oldIds = this.#pieceIds.get(line.id) ?? []
    this.relabeledCount += 1
    this.#provisional.delete(line.id)
    // Without this the release would find the cached labels and return the same split again.
    this.#labels.delete(line.id)
    const pieces = this.#release(line)
    const gone = oldIds.filter(id => !pieces.some(piece => piece.id === id))
    // A piece that was taken away must not count as the earlier speaker of a later line.
    for (const id of gone) this.#released.delete(id)
    // The emptied pieces must not carry the translation of the whole line.
    const { translation: _erased, ...untranslated } = line
    return [...pieces, ...gone.map(id => ({ ...untranslated, id, text: '', words: [] }))]
  }
}
