import { estimateTokens } from '../../../../common/memory/token-budget.ts'
import { type IndexUtterance, segmentLine } from '../../indexing/segments.ts'

/** As much of a transcript as one request to the model holds. */
export interface ExtractionWindow {
  index: number
  utterances: IndexUtterance[]
  /** Numbered from u1 in every window. */
  lines: string[]
}

const LINE_TOKENS = 6

export function extractionWindows(
  lines: readonly IndexUtterance[],
  budgetTokens = 8_000,
  overlapLines = 30,
): ExtractionWindow[] {
  const costs = lines.map(({ text }) => estimateTokens(text) + LINE_TOKENS)
  const windows: ExtractionWindow[] = []
  for (let first = 0; first < lines.length; ) {
    let next = first
    let cost = 0
    do cost += costs[next++]!
    while (next < lines.length && cost + costs[next]! <= budgetTokens)
    const utterances = lines.slice(first, next)
    windows.push({
      index: windows.length,
      utterances,
      lines: utterances.map((line, i) => `u${i + 1} ${segmentLine(line)}`),
    })
    if (next === lines.length) break
    first = next - Math.min(overlapLines, Math.floor((next - first) / 2))
    // a window of shared lines alone would cost a request and tell nothing new
    if (costs.slice(first, next + 1).reduce((sum, tokens) => sum + tokens) > budgetTokens) first = next
  }
  return windows
}
