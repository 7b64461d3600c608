import { type ChildProcess, spawn } from 'node:child_process'

type Command = [program: string, ...args: string[]]

/** Each keeps the display awake until its standard input closes, so it also ends when this process dies. */
function blocker(platform: NodeJS.Platform, desktop: string): Command {
  if (platform === 'darwin') return ['caffeinate', '-d', 'cat']
  if (platform === 'win32') {
    const keepAwake =
      'Add-Type -Name Power -Namespace Native -MemberDefinition ' +
      `'[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint state);'; ` +
      '[void][Native.Power]::SetThreadExecutionState([uint32]2147483651); [void][Console]::In.ReadToEnd()'
    return ['powershell', '-NoProfile', '-NonInteractive', '-Command', keepAwake]
  }
  // GNOME dims the screen whatever the login service says
  if (desktop.includes('GNOME')) return ['gnome-session-inhibit', '--inhibit', 'idle', 'cat']
  return ['systemd-inhibit', '--what=idle', '--who=Tavrine', '--why=Recording a meeting', 'cat']
}

/** Keeps the display awake between `hold` and `release`. Where the system offers no way, nothing else suffers. */
export class DisplaySleepBlocker {
  readonly #command: Command
  #holder: ChildProcess | null = null
  #told = false

  constructor(command: Command = blocker(process.platform, process.env.XDG_CURRENT_DESKTOP ?? '')) {
    this.#command = command
  }

  hold(): void {
    if (this.#holder) return
    const [program, ...args] = this.#command
    const holder = spawn(program, args, {
      stdio: ['pipe', 'ignore', 'ignore'],
      windowsHide: true,
      // a terminal that closes would end it
      detached: process.platform !== 'win32',
    })
    this.#holder = holder
    holder.on('error', error => this.#notify(error.message))
    holder.on('exit', code => {
      if (this.#holder === holder) this.#notify(`${program} ended with code ${code}`)
    })
    // it may be gone before its input closes
    holder.stdin.on('error', () => {})
    holder.unref()
  }

  release(): void {
    this.#holder?.stdin?.end()
    this.#holder = null
  }

  #notify(reason: string): void {
    if (!this.#told) console.warn(`[Power] the display may go to sleep during a meeting: ${reason}`)
    this.#told = true
  }
}
