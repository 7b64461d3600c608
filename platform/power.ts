/*
 * On Linux this listens to a `gdbus` child that prints the login manager's signals, and turns each
 * PrepareForSleep line into an event. If that child can't start or ends by itself, a timer takes
 * over; elsewhere the timer does the work from the start, and it emits only `resume`.
 */
import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { endWithThisProcess } from './child-processes.ts'

const CHECK_MS = 5000
/** The clock went on this much longer than our timer: the computer slept. */
const SLEPT_MS = 15_000

/** Tells when the computer goes to sleep, where the system says so, and always when it is back. */
export class Power extends EventEmitter<{ suspend: []; resume: [] }> {
  #stop: (() => void) | null = null

  start(): void {
    this.#stop ??= process.platform === 'linux' ? this.#watchLogin() : this.#watchClock()
  }

  stop(): void {
    this.#stop?.()
    this.#stop = null
  }

  #watchLogin(): () => void {
    const match = ['--dest', 'org.freedesktop.login1', '--object-path', '/org/freedesktop/login1']
    const monitor = spawn('gdbus', ['monitor', '--system', ...match], { stdio: ['ignore', 'pipe', 'ignore'] })
    let stopped = false
    let stopClock = () => {}
    monitor.stdout.on('data', (lines: Buffer) => {
      for (const [, sleeping] of lines.toString().matchAll(/PrepareForSleep \((true|false)/g)) {
        this.emit(sleeping === 'true' ? 'suspend' : 'resume')
      }
    })
    const useClock = () => {
      if (!stopped) stopClock = this.#watchClock()
    }
    monitor.once('error', useClock)
    monitor.once('exit', useClock)
    monitor.unref()
    endWithThisProcess(monitor)
    return () => {
      // Set before the kill: the child's exit calls `useClock`, which would otherwise start a
      // timer that nobody clears.
      stopped = true
      monitor.kill()
      stopClock()
    }
  }

  #watchClock(): () => void {
    let last = Date.now()
    const timer = setInterval(() => {
      const now = Date.now()
      // A gap of about 5 s between ticks is normal; one above 20 s, say 60 s, counts as sleep.
      if (now - last > CHECK_MS + SLEPT_MS) this.emit('resume')
      last = now
    }, CHECK_MS)
    timer.unref()
    return () => clearInterval(timer)
  }
}
