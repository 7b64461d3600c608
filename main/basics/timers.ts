/** What a service needs of time, so that its tests need not wait for it. */
export interface Timers {
  now: () => number
  /** Runs `work` later, unless the function that it answers is called before. */
  after: (ms: number, work: () => void) => () => void
}

export const systemTimers: Timers = {
  now: () => performance.now(),
  after: (ms, work) => {
    const timer = setTimeout(work, ms)
    return () => clearTimeout(timer)
  },
}
