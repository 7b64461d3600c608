import type { Page } from 'playwright-core'

/** One figure of the application's speed, as a ratio to something measured in the same run. */
export interface Measure {
  name: string
  /** The ratio must not be above this. */
  limit: number
  /** Returns the ratio and, in a few words, the two figures behind it. */
  run: () => Promise<{ ratio: number; detail: string }>
}

export async function milliseconds(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The middle one of several results, which one slow moment of the machine can't move. */
export function middle(results: number[]): number {
  return results.toSorted((a, b) => a - b)[results.length >> 1] as number
}

export async function median(times: number, work: () => Promise<number> | number): Promise<number> {
  const results: number[] = []
  for (let i = 0; i < times; i++) results.push(await work())
  return middle(results)
}

/** The longest time between two frames while something happens, in milliseconds. */
export async function longestFrame(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const frames = { longest: 0, running: true }
    Object.assign(globalThis, { frames })
    let last = performance.now()
    const next = () => {
      const now = performance.now()
      frames.longest = Math.max(frames.longest, now - last)
      last = now
      if (frames.running) requestAnimationFrame(next)
    }
    requestAnimationFrame(next)
  })
  await work()
  return page.evaluate(async () => {
    // the last change has its frame too
    await new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))
    const { frames } = globalThis as unknown as { frames: { longest: number; running: boolean } }
    frames.running = false
    return frames.longest
  })
}

/** The best of several tries: what else the machine does only ever makes a frame longer. */
export async function quietest(work: () => Promise<number>): Promise<number> {
  const results: number[] = []
  for (let i = 0; i < 9; i++) results.push(await work())
  return Math.min(...results)
}
