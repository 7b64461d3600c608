import { existsSync, readFileSync } from 'node:fs'
import { isMainThread } from 'node:worker_threads'

// Loaded into the application with --import. Each SIGUSR2 prints the longest stall since the one before: without
// the time in which other programs had the processors, as the main thread's processor time, and by the clock.

const SCHEDULER_FIGURES = '/proc/thread-self/schedstat'

if (isMainThread && process.argv[1]?.endsWith('index.js')) {
  const hasFigures = existsSync(SCHEDULER_FIGURES)
  const queuedMs = () =>
    hasFigures ? Number(readFileSync(SCHEDULER_FIGURES, 'utf8').split(' ')[1]) / 1e6 : 0
  const now = (): number[] => {
    const queued = queuedMs()
    const { user, system } = process.threadCpuUsage()
    const clock = performance.now()
    // a wait between the two readings would count as a stall
    return queued === queuedMs() ? [clock - queued, (user + system) / 1000, clock] : now()
  }
  let last = now()
  let longest = [0, 0, 0]
  setInterval(() => {
    const times = now()
    longest = longest.map((ms, i) => Math.max(ms, times[i]! - last[i]!))
    last = times
  }, 2).unref()
  process.on('SIGUSR2', () => {
    const [own, cpu, clock] = longest.map(Math.round)
    console.log(
      `longest stall ${own} ms (${cpu} ms of processor time; ${clock} ms with waits for a processor)`,
    )
    longest = [0, 0, 0]
  })
}
