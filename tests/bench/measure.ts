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
