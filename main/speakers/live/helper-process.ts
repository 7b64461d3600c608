/*
 * Runs the speaker model in a child process and turns its output lines into calls on a listener.
 * Audio is written to its input while reports come back on its output. A run ends either with
 * finish, which lets the last reports arrive, or with kill, which silences the listener at once.
 */
import { type ChildProcessByStdio, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { isRecord, parseJson } from '../../../common/values.ts'
import { endWithThisProcess } from '../../../platform/child-processes.ts'
import type { HelperCommand } from './engine-kind.ts'
import type { SpeakerRun } from './speaker-timeline.ts'

interface HelperListener {
  ready: () => void
  runs: (runs: SpeakerRun[], until: number) => void
  /**
   * One breakdown can call this more than once, for example for the closed input and then for the
   * exit, so the listener has to bear repeats.
   */
  failed: (reason: string) => void
}

/** The program that runs the streaming model: 16-bit mono audio goes in, a JSON object a line comes out. */
export class HelperProcess {
  isReady = false
  readonly #child: ChildProcessByStdio<Writable, Readable, null>
  /**
   * Settled by the done report, the close of the process, the timeout or kill, whichever is first.
   * Later calls have no effect.
   */
  readonly #done = Promise.withResolvers<void>()
  readonly #spawnedAt = Date.now()
  #listener: HelperListener | null
  #isFinishing = false

  constructor({ program, args, env }: HelperCommand, listener: HelperListener) {
    this.#listener = listener
    this.#child = spawn(program, args, { env, stdio: ['pipe', 'pipe', 'ignore'] })
    endWithThisProcess(this.#child)
    createInterface(this.#child.stdout).on('line', line => this.#read(parseJson(line)))
    // A write to a process that has gone raises an error on the stream, which would be uncaught
    // without this handler.
    this.#child.stdin.on('error', () => this.#listener?.failed('input closed'))
    this.#child.on('error', error => this.#listener?.failed(`spawn failed: ${error.message}`))
    this.#child.on('close', code => {
      if (!this.#isFinishing) this.#listener?.failed(`exited (${code})`)
      this.#done.resolve()
    })
  }

  write(audio: Uint8Array): void {
    // Writing after the input has ended would be a stream error, so late audio is dropped.
    if (!this.#isFinishing) this.#child.stdin.write(audio)
  }

  /** Ends the input, and waits for the last runs. */
  async finish(waitMs: number): Promise<void> {
    // Set before the input ends, because the exit that follows would otherwise be reported as a
    // failure.
    this.#isFinishing = true
    this.#child.stdin.end()
    // The timeout resolves rather than rejects, so finish returns normally even if the helper
    // hangs. It doesn't stop the process.
    const timer = setTimeout(this.#done.resolve, waitMs)
    await this.#done.promise
    clearTimeout(timer)
  }

  /** Nothing is reported afterwards. */
  kill(): void {
    // Cleared before the kill, so that the close event finds nobody to report to.
    this.#listener = null
    this.#child.kill()
    this.#done.resolve()
  }

  #read(report: unknown): void {
    if (!isRecord(report)) return
    // Whatever is left in `facts` is used for logs and the error message.
    const { type, runs, until, ...facts } = report
    if (type === 'ready') {
      this.isReady = true
      console.log(
        `[LiveSpeakers] ready on ${facts.device} (load ${Date.now() - this.#spawnedAt} ms)`,
        JSON.stringify(facts),
      )
      this.#listener?.ready()
    } else if (type === 'tier') {
      console.log(
        `[LiveSpeakers] stepped down from ${facts.from} to ${facts.tier} (buffer ${facts.buffer_ms} ms): ${facts.reason}`,
      )
    } else if (type === 'runs' && Array.isArray(runs) && typeof until === 'number')
      this.#listener?.runs(runs, until)
    else if (type === 'done') this.#done.resolve()
    else if (type === 'error') this.#listener?.failed(String(facts.message || 'error'))
  }
}
