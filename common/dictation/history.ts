/*
 * Answers questions about a list of past dictations that the caller passes in: which rows match a
 * search, how much was spoken and how fast, and which rows fall on which day. Statistics and day
 * groups both turn times into local midnights through one helper, so they agree on where a day
 * begins. The functions leave the given array in its order, and the only thing kept between calls
 * is a cache of search text held per row object.
 */
import { DAY_MS } from '../clock.ts'
import type { AppCategory, DictationMode, DictationOutcome } from './types.ts'

/** What an entry holds until something else is known. */
export const BLANK_ENTRY = {
  appName: null as string | null,
  /** What was heard, before any clean-up. */
  raw: null as string | null,
  text: null as string | null,
  words: 0,
  speechSec: 0,
  llmUsed: false,
  latencyMs: null as number | null,
  /** A clip is stored on this device. */
  hasAudio: false,
  feedback: null as 'down' | null,
  failure: null as string | null,
  retranscribedAt: null as number | null,
}

export type DictationHistoryEntry = typeof BLANK_ENTRY & {
  id: string
  createdAt: number
  category: AppCategory
  mode: DictationMode
  outcome: DictationOutcome
  cleanOutcome?: string
  noteId?: string
}

export interface HistoryQuery {
  query?: string
  limit?: number
  offset?: number
}

export interface HistoryListResult {
  rows: DictationHistoryEntry[]
  total: number
  matched: number
}

export interface HistoryStats {
  totalWords: number
  wpm: number
  streakDays: number
  dictations: number
}

/**
 * Rows with another outcome add nothing to the word total, the pace, the streak or the count.
 */
const COUNTED: readonly DictationOutcome[] = ['inserted', 'savedToNotes', 'notInserted']
const PACE_ROWS = 100
const PACE_MAX_SECONDS = 360

export const newestFirst = (a: { createdAt: number }, b: { createdAt: number }) => b.createdAt - a.createdAt

/**
 * Applied to the query and the rows alike, so that full-width letters, capitals and runs of white
 * space don't prevent a match.
 */
const searchForm = (text: string) => text.normalize('NFKC').toLowerCase().replace(/\s+/g, ' ')

/** A changed row is a new object. Normalising thousands of them at every letter would be felt. */
const searchable = new WeakMap<DictationHistoryEntry, string>()

function searchableText(row: DictationHistoryEntry): string {
  // The line break between the fields keeps a query from matching across two of them, since
  // searchForm leaves no line break in the query.
  const text =
    searchable.get(row) ?? [row.text, row.raw, row.appName].map(each => searchForm(each ?? '')).join('\n')
  searchable.set(row, text)
  return text
}

export function searchHistory(rows: readonly DictationHistoryEntry[], query = ''): DictationHistoryEntry[] {
  // A blank query becomes an empty string here and lets every row through.
  const wanted = searchForm(query.trim())
  return rows.filter(row => !wanted || searchableText(row).includes(wanted)).sort(newestFirst)
}

export function retentionCutoff(now: number, days: number | null): number | null {
  // Null means that there is no limit. Otherwise the cutoff lies a fixed span before now and not
  // at a midnight.
  return days === null ? null : now - days * DAY_MS
}

/** Local midnight of that day, or of one before it: by the calendar, since not every day has 24 hours. */
function startOfDay(time: number, daysBack = 0): number {
  const date = new Date(time)
  // Date accepts a day of zero or less and carries it into the month before: 1 March with one day
  // back gives the last day of February.
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() - daysBack).getTime()
}

export function computeHistoryStats(rows: readonly DictationHistoryEntry[], now: number): HistoryStats {
  // Sorted before the slice below, so that the pace comes from the latest rows that qualify.
  const counted = rows.filter(row => COUNTED.includes(row.outcome)).sort(newestFirst)
  const paced = counted
    .filter(row => row.words > 0 && row.speechSec > 0 && row.speechSec <= PACE_MAX_SECONDS)
    .slice(0, PACE_ROWS)
  const wordsOf = (some: DictationHistoryEntry[]) =>
    some.reduce((sum, row) => sum + Math.max(0, row.words), 0)
  const minutes = paced.reduce((sum, row) => sum + row.speechSec, 0) / 60

  const days = new Set(counted.map(row => startOfDay(row.createdAt)))
  // A day without a dictation so far doesn't end the streak. With rows yesterday and the day
  // before but none today, counting starts at 1 and gives 2.
  const first = days.has(startOfDay(now)) ? 0 : 1
  let streakDays = 0
  while (days.has(startOfDay(now, first + streakDays))) streakDays++

  // Words and minutes come from the same rows: 240 words in 120 seconds make 120. With no paced
  // rows the minutes are 0, and the test avoids dividing by them.
  const wpm = minutes ? Math.round(wordsOf(paced) / minutes) : 0
  return { totalWords: wordsOf(counted), wpm, streakDays, dictations: counted.length }
}

interface HistoryDay {
  day: number
  kind: 'today' | 'yesterday' | 'date'
  rows: DictationHistoryEntry[]
}

/**
 * Only the last group is compared, so rows must arrive sorted by time; otherwise one day would
 * appear as several groups.
 */
export function groupHistoryByDay(rows: readonly DictationHistoryEntry[], now: number): HistoryDay[] {
  const groups: HistoryDay[] = []
  for (const row of rows) {
    const day = startOfDay(row.createdAt)
    const last = groups.at(-1)
    const kind = day === startOfDay(now) ? 'today' : day === startOfDay(now, 1) ? 'yesterday' : 'date'
    if (last?.day === day) last.rows.push(row)
    else groups.push({ day, kind, rows: [row] })
  }
  return groups
}
