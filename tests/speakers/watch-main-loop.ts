import { isMainThread } from 'node:worker_threads'

// Loaded into the application with --import. Each SIGUSR2 prints the longest stall since the one before, by the
// clock and by the main thread's own processor time, which other programs on a busy machine don't add to.

if (isMainThread && process.argv[1]?.endsWith('index.ts')) {
  const now = () => {
    const { user, system } = process.threadCpuUsage()
    return { clock: performance.now(), cpu: (user + system) / 1000 }
  }
  let last = now()
  let longest = { clock: 0, cpu: 0 }
  setInterval(() => {
    const { clock, cpu } = now()
    longest = {
      clock: Math.max(longest.clock, clock - last.clock),
      cpu: Math.max(longest.cpu, cpu - last.cpu),
    }
    last = { clock, cpu }
  }, 2).unref()
  process.on('SIGUSR2', () => {
    console.log(`longest stall ${longest.clock.toFixed()} ms (${longest.cpu.toFixed()} ms of processor time)`)
    longest = { clock: 0, cpu: 0 }
  })
}
