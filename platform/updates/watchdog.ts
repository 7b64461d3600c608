/*
 * Starts a detached Node process that waits out the delay, looks the pid up with `ps`, and sends
 * SIGKILL only if the command shown there still equals the given executable path.
 */
import { spawn } from 'node:child_process'

const SCRIPT = `
const [pid, delayMs, expected] = process.argv.slice(1)
setTimeout(() => {
  try {
    const running = require('node:child_process').execFileSync('/bin/ps', ['-p', pid, '-o', 'comm='])
    if (String(running).trim() === expected) process.kill(Number(pid), 'SIGKILL')
  } catch {}
}, Number(delayMs))`

/** Kills the old application if it still runs after handing over to the new one. */
export function startUpdateWatchdog(pid = process.pid, delayMs = 5000, executable = process.execPath): void {
  // Zero and negative numbers are refused because `kill` takes them for process groups.
  if (!Number.isSafeInteger(pid) || pid <= 0) throw new Error('invalid updater watchdog pid')
  if (!Number.isFinite(delayMs) || delayMs < 0) throw new Error('invalid updater watchdog delay')
  const args = ['--input-type=commonjs', '-e', SCRIPT, String(pid), String(delayMs), executable]
  spawn(process.execPath, args, { detached: true, stdio: 'ignore' }).unref()
}
