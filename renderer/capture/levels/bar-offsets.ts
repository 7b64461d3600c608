/** The middle bar moves most. */
export const WEIGHTS = [2, 1, 2]
const HEARD = 0.012

/** How much of each bar is hidden at that level, from none of it to all of its travel. */
export function barOffsets(range: number, level: number, random = Math.random): number[] {
  return WEIGHTS.map(weight => {
    const damping = (0.6 + 0.4 * random()) * weight
    const lift = Math.min(Math.floor((range * level) / damping) + 1.5, range)
    return Math.round(range - lift)
  })
}

/** What the bars show to whoever wants no motion. */
export function stillOffsets(range: number): number[] {
  return [0.55, 0.35, 0.55].map(share => Math.round(range * share))
}

export function isHeard(level: number): boolean {
  return level > HEARD
}
