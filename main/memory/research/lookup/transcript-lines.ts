/** Text rules over transcript lines of the form "[12:05] Anna: words". */
import { estimateTokens } from '../../../../common/memory/token-budget.ts'
import { distinctValues } from '../../../../common/values.ts'

export interface MeetingLines {
  lines: string[]
  durationSec: number | null
}

export const CLOCK = String.raw`\d{1,2}(?::\d{2}){1,2}`

const LEADING_CLOCK = new RegExp(String.raw`^\[(${CLOCK})\]`)
const LONGEST_MATCH = 420
const LOOKUP_READ_FIT_TOKENS = 12_000

/** "1:02:05", "[62:05]" and "3725" are all 3,725 seconds. */
export function parseClockTime(text: string | null | undefined): number | null {
  const clock = (text ?? '').trim().replace(/^\[|\]$/g, '')
  if (!/^\d+(?::\d+){0,2}(?:\.\d+)?$/.test(clock)) return null
  return clock.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0)
}

const timeOf = (line = '') => parseClockTime(LEADING_CLOCK.exec(line)?.[1])

/** Up to so many lines, with the one of this moment in their middle. */
export function linesAround(lines: readonly string[], second: number, most: number): string[] {
  const distances = lines.map(line => Math.abs((timeOf(line) ?? Number.POSITIVE_INFINITY) - second))
  const centre = Math.max(0, distances.indexOf(Math.min(...distances)))
  const first = Math.max(0, Math.min(centre - Math.floor((most - 1) / 2), lines.length - most))
  return lines.slice(first, first + most)
}

export function currentLinesWindow(lines: readonly string[], fromSec: number, toSec: number): MeetingLines {
  const isInside = (at: number | null) => at !== null && at >= fromSec && at <= toSec
  return { lines: lines.filter(line => isInside(timeOf(line))), durationSec: timeOf(lines.at(-1)) }
}

/** Words of three letters, numbers of two digits, and pairs of Japanese characters. */
export function queryKeywords(query: string): string[] {
  const runs =
    comparable(query).match(/[\u3005-\u3007\u3040-\u30ff\u3400-\u9fff]+|[a-z0-9\u00c0-\u024f]+/g) ?? []
  return distinctValues(
    runs.flatMap(run => {
      if (run >= '\u3005') return Array.from({ length: run.length - 1 }, (_, i) => run.slice(i, i + 2))
      return run.length >= 3 || /^\d\d$/.test(run) ? [run] : []
    }),
  )
}

/** The best matching lines in transcript order, each with the next line that says something: the answer often follows. */
export function keywordLines(lines: readonly string[], query: string, most: number): string[] {
  const keywords = queryKeywords(query)
  return lines
    .map((line, at) => {
      const text = comparable(line)
      return { at, found: keywords.map(keyword => text.indexOf(keyword)).filter(index => index >= 0) }
    })
    .filter(({ found }) => found.length > 0)
    .sort((a, b) => b.found.length - a.found.length)
    .slice(0, most)
    .sort((a, b) => a.at - b.at)
    .map(({ at, found }) => {
      const next = lines.slice(at + 1, at + 5).find(saysSomething)
      return shortened(lines[at]!, found) + (next ? `\n    ${next.slice(0, 200)}` : '')
    })
}

/** Drops lines from the end that is farther from `centre` until the rest fits a reply. */
export function fitLines(lines: readonly string[], centre: number): string[] {
  const costs = lines.map(line => estimateTokens(`${line}\n`))
  let total = costs.reduce((sum, cost) => sum + cost, 0)
  let [first, last] = [0, lines.length - 1]
  while (total > LOOKUP_READ_FIT_TOKENS && first < last)
    total -= costs[centre - first > last - centre ? first++ : last--]!
  return lines.slice(first, last + 1)
}

/** In lower case, and "1,500" as "1500". */
function comparable(text: string): string {
  return text.toLowerCase().replace(/(?<=\d),(?=\d{3}\b)/g, '')
}

function saysSomething(line: string): boolean {
  return line.replace(/^\[[^\]]*\][^:]{0,40}:\s*/, '').replace(/[^\p{L}\p{N}]/gu, '').length >= 12
}

/** Keeps the clock, the speaker and the stretch that holds most matches. */
function shortened(line: string, matches: number[]): string {
  if (line.length <= LONGEST_MATCH) return line
  const head = /^\[[^\]]{0,12}\][^:]{0,40}:\s?/.exec(line)?.[0] ?? ''
  const room = LONGEST_MATCH - head.length - 2
  const held = (from: number) => matches.filter(at => at >= from && at < from + room).length
  const [start = 0] = matches
    .map(at => Math.max(head.length, Math.min(at - 80, line.length - room)))
    .sort((a, b) => held(b) - held(a))
  return `${head}${start > head.length ? '…' : ''}${line.slice(start, start + room)}${start + room < line.length ? '…' : ''}`
}
