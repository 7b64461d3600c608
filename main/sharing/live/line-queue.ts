import { clampSpeakerId, RELAY_LIMITS } from './relay-limits.ts'
import { logRelay } from './relay-requests.ts'

const GOOD_SENDS_TO_RESTORE_LIMIT = 5

export interface RelayLine {
  id: string
  speakerId: number
  speakerLabel?: string
  isSelf: boolean
  start: number
  end: number
  text: string
  language?: string
}

/** The lines that wait to be relayed: each id once, bounded, and taken in batches that the backend accepts. */
export class LineQueue {
  #dropped = 0
  #lines: RelayLine[] = []
  readonly #seen = new Set<string>()
  #batchLimit: number = RELAY_LIMITS.MAX_BATCH_LINES
  #okStreak = 0

  get size(): number {
    return this.#lines.length
  }

  /** False for a blank line, and for a translation or an edit of one that was here before. */
  add(line: RelayLine): boolean {
    const text = (line.text ?? '').trim().slice(0, RELAY_LIMITS.MAX_LINE_CHARS)
    if (!text || this.#seen.has(line.id)) return false
    this.#seen.add(line.id)
    if (this.#seen.size > RELAY_LIMITS.SEEN_IDS_MAX)
      this.#seen.delete(this.#seen.values().next().value as string)
    if (this.size >= RELAY_LIMITS.MAX_QUEUE) {
      this.#lines.shift()
      if (this.#dropped++ % 100 === 0) logRelay(`queue full, dropped ${this.#dropped} lines so far`)
    }
    this.#lines.push({ ...line, text, speakerId: clampSpeakerId(line.speakerId) })
    return true
  }

  nextBatch(): RelayLine[] {
    const batch: RelayLine[] = []
    let chars = 0
    for (const line of this.#lines.slice(0, this.#batchLimit)) {
      chars += line.text.length
      if (batch.length > 0 && chars > RELAY_LIMITS.MAX_BATCH_TEXT) break
      batch.push(line)
    }
    return batch
  }

  delivered(batch: RelayLine[]): void {
    this.remove(batch)
    if (++this.#okStreak >= GOOD_SENDS_TO_RESTORE_LIMIT) this.#batchLimit = RELAY_LIMITS.MAX_BATCH_LINES
  }

  tooLarge(batch: RelayLine[]): void {
    if (batch.length === 1) this.remove(batch)
    else if (batch.length > 1) this.#batchLimit = Math.floor(batch.length / 2)
    this.failed()
  }

  failed(): void {
    this.#okStreak = 0
  }

  /** By identity: a full queue may have moved on while the batch was under way. */
  remove(batch: RelayLine[]): void {
    const gone = new Set(batch)
    this.#lines = this.#lines.filter(line => !gone.has(line))
  }

  clear(): void {
    this.#lines = []
  }
}
