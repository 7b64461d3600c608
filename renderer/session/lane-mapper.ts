import type { Utterance } from '../../common/meeting.ts'

/** 0 is the user's microphone, 1 everybody who is heard through the computer. */
export type Lane = 0 | 1

interface Minted {
  key: string
  finalSeconds: number
  /** Who was last on that lane before. */
  fallback: number | null
  at: number
}

/** Ids below this come from the speaker model while it runs; all others from the recogniser. */
const MODEL_SPEAKERS = 8
const SHORT_SECONDS = 2
const JUMP_WINDOW_SECONDS = 10
const CLOCK_TOLERANCE_SECONDS = 2

/**
 * The recogniser numbers the speakers anew with every connection and can't tell the user from the others. This
 * numbers them for the whole meeting; 0 is whoever speaks first into the microphone after each connection. The others
 * of an earlier connection aren't known again, unless there was only one: nobody may inherit a name.
 */
export class LiveLaneMapper {
  /** Whether the speaker model labels lines at the moment. */
  modelLabels = false
  readonly #moveLines: (from: number, to: number) => void
  readonly #ids = new Map<string, number>()
  readonly #minted = new Map<number, Minted>()
  /** Whom the recogniser hears but has no finished line of, in the order in which they began. */
  readonly #beginning = new Map<number, Lane>()
  readonly #lastOnLane: [number | null, number | null] = [null, null]
  #next = 1
  #nextInRoom = 0
  /** The newest voice in the room, while nothing that it said is finished. */
  #guessedInRoom: { key: string; speaker: number } | null = null
  #session = 0
  #userHeardIn = -1
  #warnedOfClock = false

  /** `moveLines` gives all lines of one speaker to another, when the model had taken one person for two. */
  constructor(moveLines: (from: number, to: number) => void) {
    this.#moveLines = moveLines
  }

  /** The recogniser is connected, and counts its speakers from the start. */
  startSession(): void {
    this.#session += 1
    this.#beginning.clear()
  }

  /** Says once when lines can't be compared with the loudness of the lanes. */
  checkClock(start: number, newestFrame: number | null): void {
    if (this.#warnedOfClock || newestFrame === null || start - newestFrame <= CLOCK_TOLERANCE_SECONDS) return
    this.#warnedOfClock = true
    const [ahead, word, frame] = [start - newestFrame, start, newestFrame].map(each => `${each.toFixed(1)}s`)
    console.error(
      `[LiveLane] word clock ${ahead} ahead of the lane clock (word ${word}, newest frame ${frame}): live speaker lanes are unreliable`,
    )
  }

  map(line: Utterance, lane: Lane): Utterance {
    return withSpeaker(line, this.#speakerOf(line, lane), lane)
  }

  /** The recogniser had heard somebody begin, but it was another's voice. */
  takeBack(guess: Utterance): Utterance {
    this.#beginning.delete(guess.speaker_id)
    if (this.#guessedInRoom?.speaker === guess.speaker_id) {
      this.#ids.delete(this.#guessedInRoom.key)
      this.#nextInRoom -= 1
      this.#guessedInRoom = null
    }
    return guess
  }

  /** In one room there are no lanes, and so no voice that is known to be the user's. */
  mapInRoom(line: Utterance, expectedSpeakers: number): Utterance {
    if (this.modelLabels) return line
    const key = `room:${expectedSpeakers === 1 ? '' : `s${this.#session}:`}${line.speaker_id}`
    const known = this.#ids.get(key)
    const id = known ?? this.#nextInRoom++
    this.#ids.set(key, id)
    if (known === undefined) this.#guessedInRoom = line.is_final ? null : { key, speaker: line.speaker_id }
    else if (line.is_final && this.#guessedInRoom?.key === key) this.#guessedInRoom = null
    return withSpeaker(line, id, line.channel)
  }

  #speakerOf(line: Utterance, lane: Lane): number {
    const isFromModel = this.modelLabels && line.speaker_id < MODEL_SPEAKERS
    const key = this.#key(lane, line.speaker_id, isFromModel)
    const known = this.#ids.get(key)
    if (known !== undefined || line.is_final) this.#beginning.delete(line.speaker_id)
    if (!line.is_final && !isFromModel) return known ?? this.#expectedId(line.speaker_id, lane)
    // these may finish a line as another speaker's than it began
    if (isFromModel || line.isStandIn) this.#beginning.clear()

    const id = known ?? this.#newSpeaker(line, lane, key, isFromModel)
    this.#lastOnLane[lane] = id
    if (isFromModel) {
      const minted = this.#minted.get(id)
      if (line.is_final && minted?.key === key) minted.finalSeconds += Math.max(0, line.end - line.start)
      this.#undoEarlyJump(line, lane)
    }
    return id
  }

  /** Somebody new is shown under the number that the finished line will take, never under another person's. */
  #expectedId(speaker: number, lane: Lane): number {
    const beginning = [...this.#beginning.set(speaker, lane)]
    const user = this.#isUser(0) ? beginning.find(([, lane]) => lane === 0)?.[0] : undefined
    if (speaker === user) return 0
    const others = beginning.filter(([other]) => other !== user)
    const only = this.#onlyOther()
    const again = only === null ? undefined : others.find(([, lane]) => lane === 1)
    if (only !== null && again?.[0] === speaker) return only
    return this.#next + others.filter(other => other !== again).findIndex(([other]) => other === speaker)
  }

  /** The one person who was heard through the computer before this connection, and hasn't been heard in it. */
  #onlyOther(): number | null {
    const others = [...this.#ids].filter(([key]) => key.startsWith('1:'))
    const isHeard = others.some(([key]) => key.startsWith(`1:s${this.#session}:`))
    const ids = new Set(others.map(([, id]) => id))
    return ids.size === 1 && !isHeard ? [...ids][0]! : null
  }

  #newSpeaker(line: Utterance, lane: Lane, key: string, isFromModel: boolean): number {
    const last = this.#lastOnLane[lane]
    const isShort = isFromModel && line.end - line.start < SHORT_SECONDS
    if (isShort && last !== null && this.#keysOnOtherLane(line, lane).length > 0) return last

    if (this.#isUser(lane)) {
      // a lone question mark is shown as the user's, but doesn't tell who speaks
      if (!/[\p{L}\p{N}]/u.test(line.text)) return 0
      this.#userHeardIn = this.#session
      this.#ids.set(key, 0)
      return 0
    }
    const only = lane === 1 && !isFromModel ? this.#onlyOther() : null
    const id = only ?? this.#next++
    this.#ids.set(key, id)
    if (isFromModel) this.#minted.set(id, { key, finalSeconds: 0, fallback: last, at: line.start })
    return id
  }

  /** Whoever speaks first into the microphone after a connection. */
  #isUser(lane: Lane): boolean {
    return lane === 0 && this.#userHeardIn !== this.#session
  }

  /** The model may hear a voice on the wrong lane for a moment, and so make two speakers of one. */
  #undoEarlyJump(line: Utterance, lane: Lane): void {
    for (const [key, id] of this.#keysOnOtherLane(line, lane)) {
      const minted = this.#minted.get(id)
      if (minted?.key !== key || minted.fallback === null) continue
      if (minted.finalSeconds >= SHORT_SECONDS || line.start - minted.at > JUMP_WINDOW_SECONDS) continue
      this.#ids.delete(key)
      this.#minted.delete(id)
      const other = lane === 0 ? 1 : 0
      if (this.#lastOnLane[other] === id) this.#lastOnLane[other] = minted.fallback
      console.log(`[LiveLane] speaker ${id} was the model's early jump, lines moved to ${minted.fallback}`)
      this.#moveLines(id, minted.fallback)
      return
    }
  }

  #keysOnOtherLane(line: Utterance, lane: Lane): Array<[key: string, id: number]> {
    const other = lane === 0 ? /^1:/ : /^0:/
    return [...this.#ids].filter(([key]) => other.test(key) && key.endsWith(`:${line.speaker_id}`))
  }

  /** The model knows a voice again after a new connection; only the user is found anew. */
  #key(lane: Lane, speaker: number, isFromModel: boolean): string {
    return lane === 1 && isFromModel ? `1:${speaker}` : `${lane}:s${this.#session}:${speaker}`
  }
}

function withSpeaker(line: Utterance, id: number, channel: Utterance['channel']): Utterance {
  if (line.speaker_id === id && line.channel === channel) return line
  return { ...line, speaker_id: id, channel, words: line.words.map(word => ({ ...word, speaker: id })) }
}
