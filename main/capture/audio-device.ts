/*
 * Switches the sound output to a multi-output device and back through a helper program, and asks
 * macOS whether the lid is closed. The output in use is remembered at the switch, so restoring has
 * an effect only after one. A helper that fails gives an empty answer or false, not an exception.
 */
import { execFile, execFileSync } from 'node:child_process'

const MULTI_OUTPUT = 'Multi-Output Device'
const HELPER_LIMIT_MS = 2000

/** Runs the output switch (macOS) and answers what it printed, nothing when it could not run. */
type AudioSwitch = (...args: string[]) => string

export function audioSwitch(program: string): AudioSwitch {
  return (...args) => {
    try {
      return execFileSync(program, args, {
        encoding: 'utf8',
        timeout: HELPER_LIMIT_MS,
        stdio: ['ignore', 'pipe', 'ignore'],
      }).trim()
    } catch {
      return ''
    }
  }
}

/** Plays through several outputs at once, and later through the user's own again. */
export class OutputDevice {
  readonly #switch: AudioSwitch
  #toRestore: string | null = null
  #lastKnown: string | null = null

  constructor(run: AudioSwitch) {
    this.#switch = run
  }

  switchToMultiOutput(): void {
    const current = this.#switch('get')
    if (!current) return console.log('[AudioDevice] the current output is unknown, so it stays')
    if (current === MULTI_OUTPUT) {
      // Asked again while already switched, this must not take the multi-output device for the
      // user's own. A restore forgets `#toRestore` whatever the answer was; if the device is still
      // active then, `#lastKnown` gives the name back, for example "Headphones".
      this.#toRestore ??= this.#lastKnown
      return
    }
    this.#toRestore = current
    this.#lastKnown = current
    const answer = this.#switch('set', MULTI_OUTPUT)
    if (answer === 'OK') return
    console.warn(`[AudioDevice] "${MULTI_OUTPUT}" could not be chosen: ${answer}`)
    // Nothing was switched, so a later restore must not set an output.
    this.#toRestore = null
  }

  restoreOutputDevice(): void {
    if (!this.#toRestore) return console.log('[AudioDevice] no output to restore')
    const answer = this.#switch('set', this.#toRestore)
    console.log(`[AudioDevice] output back to "${this.#toRestore}": ${answer}`)
    this.#toRestore = null
  }
}

/** A closed laptop's own microphone hears nothing. Only macOS tells. */
export function lidClosed(platform = process.platform): Promise<boolean> {
  if (platform !== 'darwin') return Promise.resolve(false)
  return new Promise(resolve => {
    const args = ['-r', '-k', 'AppleClamshellState', '-d', '4']
    // An error or a timeout counts as an open lid.
    execFile('/usr/sbin/ioreg', args, { timeout: HELPER_LIMIT_MS }, (error, output) =>
      resolve(!error && saysLidClosed(output)),
    )
  })
}

export function saysLidClosed(ioreg: string): boolean {
  return /"AppleClamshellState"\s*=\s*Yes/.test(ioreg)
}
