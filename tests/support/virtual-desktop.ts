/*
 * Runs an X desktop out of child processes that share one environment. `start` obtains the display
 * and waits for the session bus, so it must come before anything else. Long-running programs go
 * through `spawn`, which remembers them for `close`, and short commands go through `run`, which
 * returns their output. Opening, focusing, typing and copying are built on these two.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { withDisplay } from './launch.ts'

/**
 * Polls until the value is truthy, so 0, false and an empty string count as "not yet". A rejection
 * from `read` is passed on at once and not retried.
 */
export async function until<T>(read: () => T | Promise<T>, what = String(read)): Promise<NonNullable<T>> {
  for (const deadline = Date.now() + 30_000; Date.now() < deadline; await sleep(10)) {
    const value = await read()
    if (value) return value
  }
  throw new Error(`Waited in vain for ${what}`)
}

/** A desktop session without hardware: a screen, a session bus, and other programs to type into. */
export class VirtualDesktop {
  readonly folder = mkdtempSync(join(tmpdir(), 'tavrine-desktop-'))
  readonly env: Record<string, string>
  readonly #closeScreen: () => void
  readonly #programs: ChildProcess[] = []

  private constructor(screen: { display: string; close: () => void }) {
    this.#closeScreen = screen.close
    this.env = {
      DISPLAY: screen.display,
      DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(this.folder, 'bus')}`,
      HOME: this.folder,
      XDG_RUNTIME_DIR: this.folder,
      XDG_SESSION_TYPE: 'x11',
      GSETTINGS_BACKEND: 'memory',
      LC_ALL: 'C.UTF-8',
    }
  }

  static async start(): Promise<VirtualDesktop> {
    const desktop = new VirtualDesktop(await withDisplay())
    const address = `--address=${desktop.env.DBUS_SESSION_BUS_ADDRESS}`
    // The daemon prints its address once it is listening, so the first output serves as the signal
    // that programs can connect.
    await once(
      desktop.spawn('dbus-daemon', '--session', '--nofork', '--print-address', address).stdout!,
      'data',
    )
    return desktop
  }

  spawn(program: string, ...args: string[]): ChildProcess {
    const child = spawn(program, args, {
      env: { ...process.env, ...this.env },
      stdio: ['pipe', 'pipe', 'ignore'],
    })
    this.#programs.push(child)
    return child
  }

  async run(program: string, ...args: string[]): Promise<string> {
    // 2 ** 26 bytes are 64 MiB. Beyond this limit `execFile` ends the program and rejects.
    const options = { env: { ...process.env, ...this.env }, maxBuffer: 2 ** 26 }
    return (await promisify(execFile)(program, args, options)).stdout
  }

  async keys(...commands: string[]): Promise<void> {
    // Each command is cut at its spaces, so 'key ctrl+v' becomes two arguments, and no argument
    // can contain a space itself.
    await this.run('xdotool', ...commands.flatMap(command => command.split(' ')))
  }

  /** Starts a program and returns its window, which has the focus. */
  async open(program: string, ...args: string[]): Promise<string> {
    const { pid } = this.spawn(program, ...args)
    // The third column of `wmctrl -lp` is the process id. A failing call counts as an empty list,
    // so `until` simply asks again.
    const listed = async () =>
      (await this.run('wmctrl', '-lp').catch(() => '')).split('\n').map(line => line.split(/\s+/))
    // wmctrl writes window ids in hexadecimal and xdotool in decimal. 0x01e00003 becomes
    // "31457283", which can be compared with the result of `focused`.
    const window = String(
      Number(
        await until(async () => (await listed()).find(fields => fields[2] === String(pid))?.[0], program),
      ),
    )
    await this.focus(window)
    return window
  }

  async focus(window: string): Promise<void> {
    await this.keys(`windowactivate --sync ${window}`)
  }

  async focused(): Promise<string> {
    return (await this.run('xdotool', 'getwindowfocus')).trim()
  }

  async copy(text: string): Promise<void> {
    // With `-quiet`, xclip stays in the foreground and serves the text itself, so it is spawned
    // and not awaited. The text is ready once it can be read back.
    this.spawn('xclip', '-quiet', '-selection', 'clipboard').stdin?.end(text)
    await until(async () => (await this.clipboard()) === text)
  }

  clipboard(): Promise<string> {
    return this.run('xclip', '-o', '-selection', 'clipboard').catch(() => '')
  }

  async close(): Promise<void> {
    // A program that has already ended emits no second 'exit', and waiting for one would never
    // finish.
    const running = this.#programs.filter(program => program.exitCode === null && program.signalCode === null)
    const ended = Promise.all(running.map(program => program.kill() && once(program, 'exit')))
    // a program that holds the clipboard stays until then
    this.#closeScreen()
    await ended
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
