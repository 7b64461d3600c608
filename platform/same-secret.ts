import { timingSafeEqual } from 'node:crypto'

/** Takes the same time however much of the given text is right. */
export function isSameSecret(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)]
  return a.length === b.length && timingSafeEqual(a, b)
}
