import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'

const run = promisify(execFile)
const WAV_HEADER = 44
const BYTES_PER_SECOND_AT = 28

/** Synthetic people who are easy to tell apart. */
type Voice = 'slt' | 'rms' | 'awb' | 'kal16'

export interface Sentence {
  /** The user speaks into the microphone; the others on a call come out of the speaker. */
  from: 'microphone' | 'speaker'
  voice: Voice
  text: string
  /** The output that a call plays to; without it, the default one. */
  output?: string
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
  #server: ChildProcess

  private constructor(folder: string) {
    this.#folder = folder
    this.env = { PULSE_SERVER: `unix:${join(folder, 'native')}`, PULSE_RUNTIME_PATH: folder }
    this.#server = this.#startServer()
  }

  #startServer(): ChildProcess {
    const modules = [
      `module-native-protocol-unix auth-anonymous=1 socket=${join(this.#folder, 'native')}`,
      'module-null-sink sink_name=speaker sink_properties=device.description=Speaker',
      'module-null-sink sink_name=mouth',
    ]
    return spawn(
      'pulseaudio',
      [
        '-n',
        '--daemonize=no',
        '--use-pid-file=no',
        '--exit-idle-time=600',
        '--log-level=error',
        ...modules.flatMap(each => ['-L', each]),
      ],
      { stdio: 'ignore', env: { ...process.env, ...this.env, HOME: this.#folder } },
    )
  }

  static async start({ microphone = true } = {}): Promise<VirtualSound> {
    const sound = new VirtualSound(mkdtempSync(join(tmpdir(), 'tavrine-pulse-')))
    const failed = once(sound.#server, 'exit').then(([code]) => {
      throw new Error(`pulseaudio ended with code ${code}.`)
    })
    failed.catch(() => {})
    await Promise.race([sound.#isUp(), failed])
    if (microphone) await sound.plugInMicrophone()
    return sound
  }

  async #isUp(): Promise<void> {
    const ready = () => this.#run('pactl', 'set-default-sink', 'speaker')
    while (!(await ready().catch(() => null))) await sleep(20)
  }

  /** Resolves when the last word is spoken. */
  async say({ from, voice, text, output = '@DEFAULT_SINK@', afterMs = 0 }: Sentence): Promise<void> {
    const start = Date.now() + afterMs
    const file = join(this.#folder, `${crypto.randomUUID()}.wav`)
    await this.#run('flite', '-voice', voice, '-t', text, '-o', file)
    const sound = await readFile(file)
    const seconds = (sound.length - WAV_HEADER) / sound.readUInt32LE(BYTES_PER_SECOND_AT)
    await sleep(Math.max(0, start - Date.now()))
    const device = from === 'microphone' ? 'mouth' : output
    const played = this.#run('paplay', '--latency-msec=100', `--device=${device}`, file)
    // the player itself goes on waiting for the end of a long buffer
    await Promise.race([played, sleep(seconds * 1000 + 100)])
  }

  async plugInMicrophone(): Promise<void> {
    // browsers offer no monitor as a microphone
    const source = ['master=mouth.monitor', 'source_name=microphone']
    const name = 'source_properties=device.description=Microphone'
    await this.#run('pactl', 'load-module', 'module-remap-source', ...source, name)
    await this.#run('pactl', 'set-default-source', 'microphone')
  }

  /** From now on the computer plays there, and the speaker is silent. */
  async plugInHeadphones(): Promise<void> {
    await this.#run('pactl', 'load-module', 'module-null-sink', 'sink_name=headphones')
    await this.#run('pactl', 'set-default-sink', 'headphones')
  }

  async unplugSpeaker(): Promise<void> {
    const modules = (await this.#run('pactl', 'list', 'short', 'modules')).stdout
    const [id = ''] = /^\d+(?=.*sink_name=speaker)/m.exec(modules) ?? []
    await this.#run('pactl', 'unload-module', id)
  }

  /** Everybody who listens or plays loses the server, and finds it again if they look for it. */
  async restart(): Promise<void> {
    await this.#endServer()
    this.#server = this.#startServer()
    await this.#isUp()
    await this.plugInMicrophone()
  }

  async close(): Promise<void> {
    await this.#endServer()
    rmSync(this.#folder, { recursive: true, force: true })
  }

  async #endServer(): Promise<void> {
    if (this.#server.exitCode !== null || this.#server.signalCode !== null) return
    const ended = once(this.#server, 'exit')
    this.#server.kill()
    await ended
  }

  #run(program: string, ...args: string[]) {
    return run(program, args, { env: { ...process.env, ...this.env } })
  }
}
