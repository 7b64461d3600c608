import type { StoredLine } from '../../../common/meeting.ts'

/** A line that was really said; only these have a number, and answers and notes cite it. */
export function isFinalLine({ is_final, text }: StoredLine): boolean {
  return is_final !== false && Boolean(text?.trim())
}

/** Each line's number, counted from 1; null for lines without one. */
export function lineNumbers(lines: readonly StoredLine[]): Array<number | null> {
  let last = 0
  return lines.map(line => (isFinalLine(line) ? ++last : null))
}

/** The line that somebody wants to see: by its id, else the one that starts nearest. */
export function lineToShow(
  lines: readonly StoredLine[],
  { utteranceId, startSec }: { utteranceId: string | null; startSec: number | null },
): { number: number; start: number } | null {
  const numbered = lines.filter(isFinalLine).map(({ id, start }, i) => ({ id, start, number: i + 1 }))
  const named = utteranceId === null ? undefined : numbered.find(({ id }) => id === utteranceId)
  if (named || startSec === null) return named ?? null
  const distance = ({ start }: { start: number }) => Math.abs(start - startSec)
  return numbered.reduce<(typeof numbered)[number] | null>(
    (nearest, line) => (nearest && distance(nearest) <= distance(line) ? nearest : line),
    null,
  )
}
