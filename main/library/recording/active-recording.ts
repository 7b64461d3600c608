import { Listeners } from '../../basics/listeners.ts'

/** Which meeting is being recorded right now, for everybody who must not disturb it. */
export class ActiveRecording {
  readonly #cleared = new Listeners('recording')
  readonly onActiveRecordingCleared = this.#cleared.add
  /** Begun in this process: their crash files are nobody's leftovers, even before the sound runs. */
  readonly #begun = new Set<string>()
  #id: string | null = null

  activeRecordingId(): string | null {
    return this.#id
  }

  setActiveRecordingId(meetingId: string): void {
    this.#begun.add(meetingId)
    this.#id = meetingId
  }

  /** Without an id whatever is recorded counts as over, as after a crash of the page. */
  clearActiveRecordingId(meetingId?: string): void {
    if (meetingId === undefined) this.#begun.clear()
    else this.#begun.delete(meetingId)
    if (this.#id === null || (meetingId !== undefined && meetingId !== this.#id)) return
    this.#id = null
    this.#cleared.tell()
  }

  /** The meeting is about to be recorded: from here until it is cleared no recovery touches it. */
  begin(meetingId: string): void {
    this.#begun.add(meetingId)
  }

  isUnderWay(meetingId: string): boolean {
    return this.#begun.has(meetingId)
  }
}
