import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { capitalised } from '../../common/values.ts'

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

type Server = 'PulseAudio' | 'PipeWire'

/**
 * A computer's sound without hardware: a speaker that plays to nobody and a microphone that hears only what a
 * test says into it. Each one is a world of its own, so tests can run beside each other.
 */
export class VirtualSound {
  /** An application started with these hears and plays here. */
  readonly env: { PULSE_SERVER: string; PULSE_RUNTIME_PATH: string }
  readonly #folder = mkdtempSync(join(tmpdir(), 'tavrine-sound-'))
  readonly #server: Server
  #programs: ChildProcess[] = []

  private constructor(server: Server) {
    this.#server = server
    const folder = join(this.#folder, 'pulse')
    mkdirSync(folder, { mode: 0o700 })
    this.env = { PULSE_SERVER: `unix:${join(folder, 'native')}`, PULSE_RUNTIME_PATH: folder }
  }

  static async start({ microphone = true, server = 'PulseAudio' as Server } = {}): Promise<VirtualSound> {
    const sound = new VirtualSound(server)
    await sound.#startServer()
    if (microphone) await sound.plugInMicrophone()
    return sound
  }

  async #startServer(): Promise<void> {
    if (this.#server === 'PipeWire') {
      const bus = join(this.#folder, 'bus')
      await this.#startProgram(bus, 'dbus-daemon', '--session', '--nofork', `--address=unix:path=${bus}`)
      await this.#startProgram(join(this.#folder, 'pipewire-0'), 'pipewire')
      void this.#startProgram('', 'wireplumber')
      await this.#startProgram(join(this.#folder, 'pulse', 'native'), 'pipewire-pulse')
    } else {
      const socket = join(this.#folder, 'pulse', 'native')
      const options = [
        '-n',
        '--daemonize=no',
        '--use-pid-file=no',
        '--exit-idle-time=600',
        '--log-level=error',
      ]
      const module = `module-native-protocol-unix auth-anonymous=1 socket=${socket}`
      await this.#startProgram(socket, 'pulseaudio', ...options, '-L', module)
    }
    await this.plugIn('speaker')
    await this.#run('pactl', 'load-module', 'module-null-sink', 'sink_name=mouth')
  }

  /** Resolves when it has made its socket. */
  async #startProgram(socket: string, program: string, ...options: string[]): Promise<void> {
    const bus = `unix:path=${join(this.#folder, 'bus')}`
    const started = spawn(program, options, {
      stdio: 'ignore',
      env: {
        ...process.env,
        ...this.env,
        ...{ HOME: this.#folder, XDG_RUNTIME_DIR: this.#folder, XDG_STATE_HOME: this.#folder },
        ...{ DBUS_SESSION_BUS_ADDRESS: bus, DBUS_SYSTEM_BUS_ADDRESS: bus },
      },
    })
    this.#programs.push(started)
    while (socket && !existsSync(socket)) {
      if (started.exitCode !== null) throw new Error(`${program} ended with code ${started.exitCode}.`)
      await sleep(20)
    }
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

  async isMicrophoneOpen(): Promise<boolean> {
    const [sources, listeners] = await Promise.all(
      ['sources', 'source-outputs'].map(
        async kind => (await this.#run('pactl', 'list', 'short', kind)).stdout,
      ),
    )
    const id = /^\d+(?=\tmicrophone\t)/m.exec(sources ?? '')?.[0]
    return new RegExp(`^\\d+\\t${id}\\t`, 'm').test(listeners ?? '')
  }

  /** From now on the computer plays there. */
  async plugIn(output: string): Promise<void> {
    const name = `sink_properties=device.description=${capitalised(output)}`
    await this.#run('pactl', 'load-module', 'module-null-sink', `sink_name=${output}`, name)
    await this.makeDefault(output)
  }

  async makeDefault(output: string): Promise<void> {
    await this.#run('pactl', 'set-default-sink', output)
  }

  async unplug(output: string): Promise<void> {
    const modules = (await this.#run('pactl', 'list', 'short', 'modules')).stdout
    const [id = ''] = new RegExp(`^\\d+(?=.*sink_name=${output})`, 'm').exec(modules) ?? []
    await this.#run('pactl', 'unload-module', id)
  }

  /** Everybody who listens or plays loses the server, and finds it again if they look for it. */
  async restart(): Promise<void> {
    await this.#endServer()
    await this.#startServer()
    await this.plugInMicrophone()
  }

  async close(): Promise<void> {
    await this.#endServer()
    rmSync(this.#folder, { recursive: true, force: true })
  }

  async #endServer(): Promise<void> {
    const running = this.#programs.filter(each => each.exitCode === null && each.signalCode === null)
    this.#programs = []
    await Promise.all(
      running.map(program => {
        const ended = once(program, 'exit')
        program.kill()
        return ended
      }),
    )
  }

  #run(program: string, ...args: string[]) {
    return run(program, args, { env: { ...process.env, ...this.env } })
  }
}
