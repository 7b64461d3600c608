import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** Synthetic people who are easy to tell apart. */
export type Voice = 'slt' | 'rms' | 'awb' | 'kal16'

export interface Sentence {
  /** The user speaks into the microphone; the others on a call come out of the speaker. */
  from: 'microphone' | 'speaker'
  voice: Voice
  text: string
  /** Silence before it, counted from the call. */
  afterMs?: number
}

/**
 * A computer's sound without hardware: a speaker that plays to nobody and a microphone that hears only what a
 * test says into it. Each one is a world of its own, so tests can run beside each other.
 */
export class VirtualSound {
  /** An application started with these hears and plays here. */
  readonly env: { PULSE_SERVER: string; PULSE_RUNTIME_PATH: string }
  readonly #folder: string
  readonly #server: ChildProcess

  private constructor(folder: string) {
    this.#folder = folder
    const socket = join(folder, 'native')
    this.env = { PULSE_SERVER: `unix:${socket}`, PULSE_RUNTIME_PATH: folder }
    const modules = [
      `module-native-protocol-unix auth-anonymous=1 socket=${socket}`,
      'module-null-sink sink_name=speaker sink_properties=device.description=Speaker',
      'module-null-sink sink_name=mouth',
      // browsers offer no monitor as a microphone
      'module-remap-source master=mouth.monitor source_name=microphone source_properties=device.description=Microphone',
    ]
    this.#server = spawn(
      'pulseaudio',
      [
        '-n',
        '--daemonize=no',
        '--use-pid-file=no',
        '--exit-idle-time=600',
        '--log-level=error',
        ...modules.flatMap(each => ['-L', each]),
      ],
      { stdio: 'ignore', env: { ...process.env, ...this.env, HOME: folder } },
    )
  }

  static async start(): Promise<VirtualSound> {
    const sound = new VirtualSound(mkdtempSync(join(tmpdir(), 'tavrine-pulse-')))
    const failed = once(sound.#server, 'exit').then(([code]) => {
      throw new Error(`pulseaudio ended with code ${code}.`)
    })
    failed.catch(() => {})
    await Promise.race([sound.#chooseDefaults(), failed])
    return sound
  }

  async #chooseDefaults(): Promise<void> {
    const ready = () => this.#run('pactl', 'set-default-source', 'microphone')
    while (!(await ready().catch(() => null))) await sleep(20)
    await this.#run('pactl', 'set-default-sink', 'speaker')
  }

  /** Resolves when the last word is spoken. */
  async say({ from, voice, text, afterMs = 0 }: Sentence): Promise<void> {
    const start = Date.now() + afterMs
    const file = join(this.#folder, `${crypto.randomUUID()}.wav`)
    await this.#run('flite', '-voice', voice, '-t', text, '-o', file)
    await sleep(Math.max(0, start - Date.now()))
    await this.#run('paplay', ...(from === 'microphone' ? ['--device=mouth'] : []), file)
  }

  /** From now on the computer plays there, and the speaker is silent. */
  async plugInHeadphones(): Promise<void> {
    await this.#run('pactl', 'load-module', 'module-null-sink', 'sink_name=headphones')
    await this.#run('pactl', 'set-default-sink', 'headphones')
  }

  async close(): Promise<void> {
    if (this.#server.exitCode === null && this.#server.signalCode === null) {
      const ended = once(this.#server, 'exit')
      this.#server.kill()
      await ended
    }
    rmSync(this.#folder, { recursive: true, force: true })
  }

  #run(program: string, ...args: string[]) {
    return run(program, args, { env: { ...process.env, ...this.env } })
  }
}
