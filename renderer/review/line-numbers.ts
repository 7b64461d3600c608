import type { StoredLine } from '../../common/meeting.ts'

/** A line that was really said; only these have a number, and answers and notes cite it. */
export function isFinalLine({ is_final, text }: StoredLine): boolean {
  return is_final !== false && Boolean(text?.trim())
}

/** Each line's number, counted from 1; null for lines without one. */
export function lineNumbers(lines: readonly StoredLine[]): Array<number | null> {
  let last = 0
  return lines.map(line => (isFinalLine(line) ? ++last : null))
}

/** The number of the line that somebody wants to see: by its id, else the one that starts nearest. */
export function lineToShow(
  lines: readonly StoredLine[],
  { utteranceId, startSec }: { utteranceId: string | null; startSec: number | null },
): number | null {
  const numbered = lines.filter(isFinalLine)
  const named = utteranceId === null ? -1 : numbered.findIndex(line => line.id === utteranceId)
  if (named >= 0) return named + 1
  if (startSec === null || numbered.length === 0) return null
  const distances = numbered.map(line => Math.abs(line.start - startSec))
  return distances.indexOf(distances.reduce((least, each) => Math.min(least, each))) + 1
}
