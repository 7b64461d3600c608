/*
 * Runs the helper as a child process and brings it back when it ends. Commands go out as JSON
 * lines on stdin; lines from stdout are parsed and handed to onEvent. An exit or a failed spawn
 * sets a timer for the next spawn, and the delay grows with the failures in a row. Whether a
 * helper runs, is awaited or is stopped shows in the child and the timer together.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import {
  type DictationHelperCommand,
  type DictationHelperEvent,
  type HelperStatus,
  parseHelperEvent,
} from '../../../common/dictation/helper-protocol.ts'

const HELPER_RESTART_BACKOFF_MS = [500, 1000, 2000, 5000, 10_000, 30_000]
/** A helper that ran this long starts over with the shortest delay. */
const HELPER_STABLE_MS = 60_000

interface Options {
  spawn: () => ChildProcessWithoutNullStreams
  onEvent: (event: DictationHelperEvent) => void
  onStatus: (status: HelperStatus) => void
}

/** Keeps the helper program running between `start` and `stop`. */
export class HelperSupervisor {
  readonly #options: Options
  #child: ChildProcessWithoutNullStreams | null = null
  #status: HelperStatus = 'stopped'
  #failures = 0
  /**
   * Infinity until the helper reports ready, so one that never did can't count as stable.
   */
  #readyAt = Infinity
  #restartTimer: NodeJS.Timeout | undefined

  constructor(options: Options) {
    this.#options = options
  }

  get status(): HelperStatus {
    return this.#status
  }

  start(): void {
    // A pending restart counts as started: a second call neither makes a second helper nor
    // shortens the wait.
    if (!this.#child && !this.#restartTimer) this.#spawn()
  }

  stop(): void {
    clearTimeout(this.#restartTimer)
    this.#restartTimer = undefined
    this.#failures = 0
    this.send({ cmd: 'quit' })
    this.#child?.kill()
    // The old process's handlers compare themselves with this field, so its exit now sets off no
    // restart.
    this.#child = null
    this.#setStatus('stopped')
  }

  /** False when no helper runs; commands are never queued. */
  send(command: DictationHelperCommand): boolean {
    if (!this.#child?.stdin.writable) return false
    this.#child.stdin.write(`${JSON.stringify(command)}\n`)
    return true
  }

  #spawn(): void {
    this.#restartTimer = undefined
    try {
      this.#child = this.#options.spawn()
    } catch {
      // Spawning can throw at once, as when no helper is installed. Other failures to start arrive
      // as an error event.
      return this.#restartLater('failed')
    }
    const child = this.#child
    let unfinished = ''
    this.#readyAt = Infinity
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => {
      // The last piece has no newline yet and waits for the next chunk; it is empty when the chunk
      // ended with one.
      const lines = (unfinished + chunk).split('\n')
      unfinished = lines.pop() ?? ''
      for (const line of lines) if (this.#child === child) this.#onLine(line)
    })
    child.stderr.on('data', chunk => console.log(`[Dictation] helper: ${String(chunk).slice(0, 300).trim()}`))
    // Without a listener, a failed write to a helper that has just died would be thrown as an
    // uncaught error.
    child.stdin.on('error', () => {})
    // One child may give both events. The first clears the field, so the second counts no further
    // failure.
    for (const end of ['error', 'exit']) child.on(end, () => this.#child === child && this.#onExit())
    this.#setStatus(this.#failures > 0 ? 'restarting' : 'starting')
  }

  #onLine(line: string): void {
    const event = parseHelperEvent(line)
    if (event?.evt === 'ready') {
      this.#readyAt = Date.now()
      this.#setStatus('ready')
    }
    if (event) this.#options.onEvent(event)
  }

  #onExit(): void {
    this.#child = null
    // Counted from the ready event: an exit 61 seconds after it resets the count, one after 59
    // seconds doesn't.
    if (Date.now() - this.#readyAt >= HELPER_STABLE_MS) this.#failures = 0
    this.#restartLater('restarting')
  }

  #restartLater(status: HelperStatus): void {
    // The first failure waits 500 ms and the sixth 30 seconds; past the list's end it stays at 30
    // seconds.
    const delay = HELPER_RESTART_BACKOFF_MS[this.#failures++] ?? HELPER_RESTART_BACKOFF_MS.at(-1)
    this.#restartTimer = setTimeout(() => this.#spawn(), delay)
    this.#setStatus(status)
  }

  #setStatus(status: HelperStatus): void {
    if (status === this.#status) return
    this.#status = status
    this.#options.onStatus(status)
  }
}
