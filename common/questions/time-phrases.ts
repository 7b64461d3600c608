import { DAY_MS, localDay } from '../clock.ts'

/** The user's days, "YYYY-MM-DD"; `to` is included, and a missing end means no bound. */
export interface TimeRange {
  from?: string
  to?: string
  source?: 'parsed'
}

export interface ParsedTime {
  range: TimeRange | null
  /** The phrase is vague ("recently"): its range should favour results, not filter them. */
  soft: boolean
  /** The text asks about the previous meeting, whether or not it has a range. */
  lastTime: boolean
  /** Whole days from the start of the range to now. */
  ageDays: number | null
  matched: string | null
  /** As written, when it may also be the next one: "january", "1月". */
  month: string | null
}

const lastTimePattern =
  /\b(last time|the other day|previous meeting|last meeting|when we last)\b|前回|この前|この間|先日|前の打ち合わせ|前のミーティング/i

const monthNumbers = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const numberWords = new Map<string, number>([
  ...'one two three four five six seven eight nine ten eleven twelve'.split(' ').map(counted),
  ...'一 二 三 四 五 六 七 八 九 十 十一 十二'.split(' ').map(counted),
  ['couple', 2],
  ['couple of', 2],
  ['few', 3],
  ['several', 4],
  ['数', 3],
])

function counted(word: string, index: number): [string, number] {
  return [word, index + 1]
}

function parseNumberWord(word: string): number {
  return /^\d+$/.test(word) ? Number(word) : (numberWords.get(word) ?? 1)
}

const monthOfName = (name: string) => monthNumbers.indexOf(name.slice(0, 3)) + 1

/** Two moments in milliseconds, in either order. */
type Span = [number, number]

const monthRangeUtc = (year: number, month: number): Span => [
  Date.UTC(year, month - 1, 1),
  Date.UTC(year, month, 0),
]
const wholeYear = (year: number): Span => [Date.UTC(year, 0, 1), Date.UTC(year, 11, 31)]
const daysBack = (now: Date, from: number, to: number): Span => [+now - from * DAY_MS, +now - to * DAY_MS]

/** The day is capped at 28, so that the result never slips into the following month. */
function addMonthsUtc(time: Date, months: number): Date {
  return new Date(
    Date.UTC(time.getUTCFullYear(), time.getUTCMonth() + months, Math.min(time.getUTCDate(), 28)),
  )
}

function aroundMonthsAgo(now: Date, months: number, half: number): Span {
  const centre = addMonthsUtc(now, -months)
  return [+addMonthsUtc(centre, -half), +addMonthsUtc(centre, half)]
}

function resolveMonthYear(now: Date, month: number, saysLast: boolean): number {
  const current = now.getUTCMonth() + 1
  return now.getUTCFullYear() - (month < current || (month === current && !saysLast) ? 0 : 1)
}

function unitsAgo([, count, unit]: string[], now: Date): Span {
  const n = parseNumberWord(count!)
  if (unit === 'month' || unit === '月') return aroundMonthsAgo(now, n, Math.max(1, Math.round(n / 2)))
  if (unit === 'year' || unit === '年') return aroundMonthsAgo(now, 12 * n, 6)
  const inDays = unit === 'day' || unit === '日'
  const days = inDays ? n : 7 * n
  const half = Math.max(inDays ? 1 : 4, Math.round(0.3 * days))
  return daysBack(now, days + half, days - half)
}

function namedMonth([, lead, name, year]: string[], now: Date): Span {
  const month = monthOfName(name!)
  const span = monthRangeUtc(year ? Number(year) : resolveMonthYear(now, month, lead === 'last'), month)
  return lead === 'since' ? since(span, now) : span
}

const weekdays = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']
const aheadPattern =
  /\b(?:will|shall|should|next|coming|due|deadline|planned|going to)\b|['’]ll\b|来週|再来週|次の|今度|締め?切|予定/

/** The last such day before today. */
function lastWeekday(weekday: number, now: Date): Span {
  const days = ((now.getUTCDay() - weekday + 6) % 7) + 1
  return daysBack(now, days, days)
}

/** Without a year the last such day. Null for a day that the month doesn't have. */
function calendarDay(now: Date, month: number, day: number, year?: string): Span | null {
  const inYear = (year: number) => Date.UTC(year, month - 1, day)
  const thisYear = now.getUTCFullYear()
  const time = inYear(year ? Number(year) : inYear(thisYear) > +now ? thisYear - 1 : thisYear)
  return new Date(time).getUTCMonth() === month - 1 ? [time, time] : null
}

interface Form {
  pattern: RegExp
  /** Null passes the text on to the next form. */
  span: (match: RegExpExecArray, now: Date) => Span | null
  soft?: true
  /** It comes again: without a year the last one is meant, unless the text looks ahead. */
  recurs?: true
}
type Meaning = Omit<Form, 'pattern'>

const halfYearAgo: Meaning = { span: (_, now) => aroundMonthsAgo(now, 6, 3), soft: true }
const lastMonth: Meaning = { span: (_, now) => monthRangeUtc(now.getUTCFullYear(), now.getUTCMonth()) }
const thisMonth: Meaning = { span: (_, now) => [Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), 1), +now] }
// People don't mean calendar weeks, so both are generous windows that overlap.
const lastWeek: Meaning = { span: (_, now) => daysBack(now, 14, 5) }
const thisWeek: Meaning = { span: (_, now) => daysBack(now, 7, 0) }
// "today" often means "nowadays"
const today: Meaning = { span: (_, now) => daysBack(now, 0, 0), soft: true }
const yesterday: Meaning = { span: (_, now) => daysBack(now, 1, 1) }
const lastYear: Meaning = { span: (_, now) => wholeYear(now.getUTCFullYear() - 1) }
const thisYear: Meaning = { span: (_, now) => wholeYear(now.getUTCFullYear()) }
const recently: Meaning = { span: (_, now) => daysBack(now, 60, 0), soft: true }

const since = ([from]: Span, now: Date): Span => [from, +now]

/** The first form that matches wins, so the order matters: "half a year ago" also holds "a year ago". */
const forms: Form[] = [
  {
    pattern: /(\d{4})年(?:\s*(\d{1,2})月)?\s*(?:以降|以来|から)/,
    span: ([, year, month], now) =>
      since(month ? monthRangeUtc(Number(year), Number(month)) : wholeYear(Number(year)), now),
  },
  {
    pattern: /(?:(\d{4})年\s*)?(?<!\d)(\d{1,2})月\s*(\d{1,2})日/,
    span: ([, year, month, day], now) => calendarDay(now, Number(month), Number(day), year),
    soft: true,
    recurs: true,
  },
  { pattern: /(\d{4})年\s*(\d{1,2})月/, span: m => monthRangeUtc(Number(m[1]), Number(m[2])) },
  { pattern: /(\d{4})年/, span: m => (/\d{4}年\s*\d/.test(m.input) ? null : wholeYear(Number(m[1]))) },
  { pattern: /半年前/, ...halfYearAgo },
  {
    pattern:
      /((?<!\d)\d+|十一|十二|十|一|二|三|四|五|六|七|八|九|数)\s*(?:(?:ヶ|か|カ|ケ|箇|ヵ)\s*)?(月|週間|週|日|年)\s*(?:くらい|ほど|ぐらい)?前/,
    span: unitsAgo,
    soft: true,
  },
  { pattern: /先月/, ...lastMonth },
  { pattern: /今月/, ...thisMonth },
  { pattern: /先週/, ...lastWeek },
  { pattern: /今週/, ...thisWeek },
  { pattern: /昨日/, ...yesterday },
  { pattern: /今日|本日/, ...today },
  { pattern: /去年|昨年/, ...lastYear },
  { pattern: /今年/, ...thisYear },
  {
    pattern: /(?<month>(\d{1,2})\s*月)\s*(?:に|の|は|中|頃|ごろ|上旬|中旬|下旬|末|初め|から)/,
    span: (match, now) => {
      const month = Number(match[2])
      return month >= 1 && month <= 12 ? monthRangeUtc(resolveMonthYear(now, month, false), month) : null
    },
    recurs: true,
  },
  {
    pattern: /([日月火水木金土])曜/,
    span: (match, now) => lastWeekday('日月火水木金土'.indexOf(match[1]!), now),
    soft: true,
    recurs: true,
  },
  { pattern: /最近/, ...recently },
  { pattern: /\bhalf a year ago\b/, ...halfYearAgo },
  {
    pattern:
      /\b(\d+|a|an|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|couple(?: of)?|few|several)\s+(day|week|month|year)s?\s+ago\b/,
    span: unitsAgo,
    soft: true,
  },
  {
    pattern:
      /\b(january|february|march|april|may|june|july|august|september|october|november|december|jan|feb|mar|apr|jun|jul|aug|sept|sep|oct|nov|dec)\s+(\d{1,2})(?:st|nd|rd|th)?\b(?:,?\s+(20\d{2})\b)?/,
    span: ([, month, day, year], now) => calendarDay(now, monthOfName(month!), Number(day), year),
    soft: true,
    recurs: true,
  },
  {
    pattern:
      /\b(\d{1,2})(?:st|nd|rd|th)?\s+(?:of\s+)?(january|february|march|april|may|june|july|august|september|october|november|december|jan|feb|mar|apr|jun|jul|aug|sept|sep|oct|nov|dec)\b(?:,?\s+(20\d{2})\b)?/,
    span: ([, day, month, year], now) => calendarDay(now, monthOfName(month!), Number(day), year),
    soft: true,
    recurs: true,
  },
  {
    pattern:
      /\b(in|during|on|last|this past|this|since|from|back in|around|early|late|mid)\s+(?<month>january|february|march|april|may|june|july|august|september|october|november|december|jan|feb|mar|apr|jun|jul|aug|sept|sep|oct|nov|dec)\b(?:\s+(\d{4}))?/,
    span: namedMonth,
    recurs: true,
  },
  {
    // Without "may", which is more often the verb.
    pattern:
      /\b(january|february|march|april|june|july|august|september|october|november|december)\s+(\d{4})\b/,
    span: m => monthRangeUtc(Number(m[2]), monthOfName(m[1]!)),
  },
  {
    pattern: /\b(in|during|since)\s+(20\d{2})\b/,
    span: ([, lead, year], now) => {
      const span = wholeYear(Number(year))
      return lead === 'since' ? since(span, now) : span
    },
  },
  { pattern: /\blast month\b/, ...lastMonth },
  { pattern: /\bthis month\b/, ...thisMonth },
  { pattern: /\blast week\b/, ...lastWeek },
  { pattern: /\bthis week\b/, ...thisWeek },
  {
    pattern: /\b(?:on|last|this past)\s+(sun|mon|tues|wednes|thurs|fri|satur)day\b/,
    span: (match, now) => lastWeekday(weekdays.indexOf(match[1]!.slice(0, 3)), now),
    soft: true,
    recurs: true,
  },
  { pattern: /\byesterday\b/, ...yesterday },
  { pattern: /\btoday\b/, ...today },
  { pattern: /\blast year\b/, ...lastYear },
  { pattern: /\bthis year\b/, ...thisYear },
  { pattern: /\b(?:recently|lately)\b/, ...recently },
]

const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10)
/** "99999 years ago" lies outside what a date text can say. */
const isWritable = (time: number) => time >= Date.UTC(100, 0) && time < Date.UTC(10_000, 0)

/** The user's date and clock time, as if it were UTC: so the forms count in the user's days. */
function asUserTime(iso: string): Date {
  const time = new Date(iso)
  return iso.length <= 10 ? time : new Date(+time - time.getTimezoneOffset() * 60_000)
}

/**
 * The first time phrase of an English or Japanese text, as a range that never ends after today. A time to come is no
 * such phrase: no meeting was held then, so it must be what the question is about.
 */
export function parseTimePhrase(text: string, nowIso: string): ParsedTime {
  const lower = text.normalize('NFKC').toLowerCase()
  const lastTime = lastTimePattern.test(lower)
  const isAhead = aheadPattern.test(lower)
  const now = asUserTime(nowIso)
  for (const form of Number.isNaN(+now) ? [] : forms) {
    const match = form.pattern.exec(lower)
    if (!match || (form.recurs && isAhead && !/\d{4}/.test(match[0]))) continue
    const span = form.span(match, now)
    if (!span?.every(isWritable)) continue
    const from = Math.min(...span)
    if (from > +now) continue
    return {
      range: { from: dayOf(from), to: dayOf(Math.min(Math.max(...span), +now)), source: 'parsed' },
      soft: form.soft ?? false,
      lastTime,
      ageDays: Math.max(0, Math.round((+now - from) / DAY_MS)),
      matched: match[0],
      month: (!/\d{4}|last|past|since|back/.test(match[0]) && match.groups?.month) || null,
    }
  }
  return { range: null, soft: false, lastTime, ageDays: null, matched: null, month: null }
}

/** Pads both ends by a share of the range's length, at least a day. An open range stays as it is. */
export function widenRange(range: TimeRange, share = 0.15): TimeRange {
  const from = Date.parse(range.from ?? '')
  const to = Date.parse(range.to ?? '')
  if (Number.isNaN(from) || Number.isNaN(to)) return range
  const pad = Math.max(DAY_MS, (to - from) * share)
  return { ...range, from: dayOf(from - pad), to: dayOf(to + pad) }
}

/** Whether a meeting of this time was held on one of the days, by the user's calendar. */
export function dateInRange(date: string, range: TimeRange | null | undefined): boolean {
  if (!range) return true
  if (Number.isNaN(Date.parse(date))) return false
  const day = localDay(date)
  return !(range.from && day < range.from) && !(range.to && day > range.to)
}
