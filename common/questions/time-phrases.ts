import { DAY_MS, localDay } from '../clock.ts'

/** The user's days, "YYYY-MM-DD"; `to` is included, and a missing end means no bound. */
export interface TimeRange {
  from?: string
  to?: string
  source?: 'parsed'
}

export interface ParsedTime {
  /** Where to search. It may be wider than what people mean, who don't count exactly. */
  range: TimeRange | null
  /** What people mean: by "last week" the one from Monday to Sunday. */
  meant: TimeRange | null
  /** The phrase is vague ("recently"): its range should favour results, not filter them. */
  soft: boolean
  /** A day without a year ("on Friday") may as well be the next one. */
  mayBeNext: boolean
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

/** The year before the first one of each era. */
const eras: Record<string, number> = { 令和: 2018, 平成: 1988, 昭和: 1925, r: 2018, h: 1988, s: 1925 }
const yearsBack: Record<string, number> = {
  来年: -1,
  昨年: 1,
  去年: 1,
  'last year': 1,
  一昨年: 2,
  おととし: 2,
}

/** Of "2025", "令和7年", "昨年" and "last year". */
function yearOf(written: string, now: Date): number {
  const [, era = '', count] = /^([^\d元]*?)\s*(\d+|元)/.exec(written) ?? []
  if (count) return (eras[era] ?? 0) + (count === '元' ? 1 : Number(count))
  return now.getUTCFullYear() - (yearsBack[written] ?? 0)
}

/** Two moments in milliseconds, in either order. */
type Span = [number, number]

const monthRangeUtc = (year: number, month: number): Span => [
  Date.UTC(year, month - 1, 1),
  Date.UTC(year, month, 0),
]
const wholeYear = (year: number): Span => [Date.UTC(year, 0, 1), Date.UTC(year, 11, 31)]
/** In Japan it begins in April. */
const fiscalYear = (year: number): Span => [Date.UTC(year, 3, 1), Date.UTC(year + 1, 2, 31)]
const daysBack = (now: Date, from: number, to: number): Span => [+now - from * DAY_MS, +now - to * DAY_MS]

/** From Monday to Sunday, or one of these days. */
function calendarWeek(now: Date, weeksBack: number, weekday?: string): Span {
  const monday = +now - (((now.getUTCDay() + 6) % 7) + 7 * weeksBack) * DAY_MS
  if (!weekday) return [monday, monday + 6 * DAY_MS]
  const day = monday + ((weekdayOf(weekday) + 6) % 7) * DAY_MS
  return [day, day]
}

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

/** Of "three days ago" that day, though it may have been the one before or after it. */
function dayMeant(now: Date, match: string[]): Span {
  const [from, to] = unitsAgo(match, now)
  const isExact = /日|days? ago/.test(match[0]!) && !/数|few|several|couple/.test(match[1]!)
  return isExact ? [(from + to) / 2, (from + to) / 2] : [from, to]
}

/** "The past two weeks", up to now. */
function unitsUpToNow(count: string | undefined, unit: string, now: Date): Span {
  const n = count ? parseNumberWord(count) : 1
  if (unit === 'month' || unit === '月') return [+addMonthsUtc(now, -n), +now]
  if (unit === 'year' || unit === '年') return [+addMonthsUtc(now, -12 * n), +now]
  return daysBack(now, unit === 'day' || unit === '日' ? n : 7 * n, 0)
}

function namedMonth([, yearBefore, lead, name, yearAfter]: string[], now: Date): Span {
  const month = monthOfName(name!)
  const year = yearBefore ?? yearAfter
  return monthRangeUtc(year ? yearOf(year, now) : resolveMonthYear(now, month, lead === 'last'), month)
}

const weekdays = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']
/** "friday" or "金" */
const weekdayOf = (name: string) =>
  Math.max(weekdays.indexOf(name.slice(0, 3)), '日月火水木金土'.indexOf(name))
const aheadPattern =
  /\b(?:will|shall|should|next|coming|due|deadline|planned|going to)\b|['’]ll\b|来[週月]|次の|今度|締め?切|予定/

/** The last such day before today. */
function lastWeekday(weekday: number, now: Date): Span {
  const days = ((now.getUTCDay() - weekday + 6) % 7) + 1
  return daysBack(now, days, days)
}

/** Without a year the last such day. Null for a day that the month doesn't have. */
function calendarDay(now: Date, month: number, day: number, year?: string): Span | null {
  const inYear = (year: number) => Date.UTC(year, month - 1, day)
  const thisYear = now.getUTCFullYear()
  const time = inYear(year ? yearOf(year, now) : inYear(thisYear) > +now ? thisYear - 1 : thisYear)
  return new Date(time).getUTCMonth() === month - 1 ? [time, time] : null
}

/** "On the 24th": of this month, or of the one before. */
function lastDayNumbered(day: number, now: Date, saysLast: boolean): Span | null {
  const month = now.getUTCMonth() + (saysLast || day > now.getUTCDate() ? 0 : 1)
  const time = new Date(Date.UTC(now.getUTCFullYear(), month - 1, day))
  return time.getUTCDate() === day ? [+time, +time] : null
}

type Written = string | undefined

/** From one day or month to another. Either end may leave out the month or the year that the other one says. */
function interval(now: Date, [year, month, day]: Written[], [lastYear, lastMonth, lastDay]: Written[]) {
  const [from, to] = [month ?? lastMonth, lastMonth ?? month].map(
    name => Number(name) || monthOfName(name ?? '-'),
  ) as [number, number]
  if (!from || from > 12 || to > 12 || !day !== !lastDay || !(lastMonth || lastDay)) return null
  const start = (inYear: number) => Date.UTC(inYear, from - 1, Number(day ?? 1))
  const thisYear = now.getUTCFullYear()
  const recent = start(thisYear) > +now ? thisYear - 1 : thisYear
  const yearsApart = to < from ? 1 : 0
  const first = year ? yearOf(year, now) : lastYear ? yearOf(lastYear, now) - yearsApart : recent
  const lastOfAll = lastYear ? yearOf(lastYear, now) : first + yearsApart
  const end = lastDay ? Date.UTC(lastOfAll, to - 1, Number(lastDay)) : Date.UTC(lastOfAll, to, 0)
  return start(first) <= end ? ([start(first), end] satisfies Span) : null
}

interface Form {
  pattern: RegExp
  /** Null passes the text on to the next form. */
  span: (match: RegExpExecArray, now: Date) => Span | null
  /** Where people mean less than the span. */
  meant?: (now: Date, match: RegExpExecArray) => Span
  soft?: true
  /** It comes again: without a year the last one is meant, unless the text looks ahead. */
  recurs?: true
}
type Meaning = Omit<Form, 'pattern'>

const halfYearAgo: Meaning = { span: (_, now) => aroundMonthsAgo(now, 6, 3), soft: true }
const lastMonth: Meaning = { span: (_, now) => monthRangeUtc(now.getUTCFullYear(), now.getUTCMonth()) }
const thisMonth: Meaning = { span: (_, now) => [Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), 1), +now] }
// Not everybody means exactly the calendar week, so both are generous windows that overlap.
const lastWeek: Meaning = {
  span: (_, now) => [+now - 14 * DAY_MS, Math.max(+now - 5 * DAY_MS, calendarWeek(now, 1)[1])],
  meant: now => calendarWeek(now, 1),
}
const thisWeek: Meaning = {
  span: (_, now) => daysBack(now, 7, 0),
  meant: now => calendarWeek(now, 0),
}
const quarter = (now: Date, quartersBack: number): Span => {
  const first = 3 * (Math.floor(now.getUTCMonth() / 3) - quartersBack)
  return [Date.UTC(now.getUTCFullYear(), first, 1), Date.UTC(now.getUTCFullYear(), first + 3, 0)]
}
const weekBeforeLast: Meaning = { span: (_, now) => calendarWeek(now, 2) }
const monthBeforeLast: Meaning = {
  span: (_, now) => monthRangeUtc(now.getUTCFullYear(), now.getUTCMonth() - 1),
}
// "today" often means "nowadays"
const today: Meaning = { span: (_, now) => daysBack(now, 0, 0), soft: true }
const yesterday: Meaning = { span: (_, now) => daysBack(now, 1, 1) }
const dayBeforeYesterday: Meaning = { span: (_, now) => daysBack(now, 2, 2) }
const lastYear: Meaning = { span: (_, now) => wholeYear(now.getUTCFullYear() - 1) }
const thisYear: Meaning = { span: (_, now) => wholeYear(now.getUTCFullYear()) }
const yearBeforeLast: Meaning = { span: (_, now) => wholeYear(now.getUTCFullYear() - 2) }
const recently: Meaning = { span: (_, now) => daysBack(now, 60, 0), soft: true }

/** "Since Monday" and "昨日から" go on to now, and so does "from May to" whatever isn't understood. */
function isSince(text: string, { 0: phrase, index }: RegExpExecArray): boolean {
  const [before, after] = [text.slice(0, index), text.slice(index + phrase.length)]
  return (
    /\bsince (?:\w+ ){0,2}$/.test(before) ||
    phrase.startsWith('since ') ||
    (/\b(?:from|between) (?:the )?$/.test(before + (/^(?:from|between) /.exec(phrase)?.[0] ?? '')) &&
      /^\s+(?:to|until|through|and)\b/.test(after)) ||
    /^\s*(?:以降|以来|から)/.test(after)
  )
}

const COUNTED = String.raw`(?:\d{4}|(?:令和|平成|昭和|(?<![a-z])[rhs])\s*(?:\d{1,2}|元))年`
const COUNTED_YEAR = `(${COUNTED})`
const YEAR = `(${COUNTED}|(?:一?昨|去|今|来)年|おととし|20\\d{2}(?=/))`
const COUNT = String.raw`(?:\d+|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|couple(?: of)?|few|several)`
const JAPANESE_COUNT = String.raw`((?<!\d)\d+|十一|十二|十|一|二|三|四|五|六|七|八|九|数)\s*`

const MONTH =
  'january|february|march|april|may|june|july|august|september|october|november|december|jan|feb|mar|apr|jun|jul|aug|sept|sep|oct|nov|dec'
/** "10", "10th of December", "December 10" or "December" */
const DAY_OR_MONTH = String.raw`(?=\d|${MONTH})(?:(\d{1,2})(?:st|nd|rd|th)?\b(?:\s+of)?)?(?:\s*(${MONTH})\b)?(?:\s*(\d{1,2})(?:st|nd|rd|th)?\b)?(?:,?\s+(20\d{2})\b)?`

const japaneseInterval: Form = {
  pattern: new RegExp(
    String.raw`(?:${YEAR}[の/]?\s*)?(?<!\d)(\d{1,2})[月/](?:\s*(\d{1,2})日?)?\s*(?:から|と|[~〜-])\s*(?:${YEAR}[の/]?\s*)?(?:(\d{1,2})[月/])?\s*(?:(\d{1,2})(?:日|(?=[のに])))?`,
  ),
  span: ([, ...ends], now) => interval(now, ends.slice(0, 3), ends.slice(3)),
  recurs: true,
}
const englishInterval: Form = {
  pattern: new RegExp(
    String.raw`\b(?:(in|during|from|between|since)\s+(?:the\s+)?)?${DAY_OR_MONTH}\s*(?:to|until|through|and|[-–])\s*(?:the\s+)?${DAY_OR_MONTH}`,
  ),
  span: ([, lead, ...ends], now) => {
    const [first, last] = [ends.slice(0, 4), ends.slice(4)].map(([day, month, dayAfter, year]) => [
      year,
      month,
      day ?? dayAfter,
    ])
    return lead || first![0] || first![2] ? interval(now, first!, last!) : null
  },
  recurs: true,
}

/** The first form that matches wins, so the order matters: "half a year ago" also holds "a year ago". */
const forms: Form[] = [
  {
    ...japaneseInterval,
    // "10月と11月" alone may be what was talked about last week
    span: (match, now) => (match[1] || match[3] ? japaneseInterval.span(match, now) : null),
  },
  {
    pattern: new RegExp(String.raw`(?:${YEAR}の?\s*)?(?<!\d)(\d{1,2})月\s*(\d{1,2})日`),
    span: ([, year, month, day], now) => calendarDay(now, Number(month), Number(day), year),
    soft: true,
    recurs: true,
  },
  {
    pattern: /(?<![\d/.-])(?:(20\d{2})([/.-])(\d{1,2})\2(\d{1,2})(?![\d/.-])|(\d{1,2})\/(\d{1,2})(?=[のに]))/,
    span: ([, year, , month, day, monthAlone, dayAlone], now) =>
      calendarDay(now, Number(month ?? monthAlone), Number(day ?? dayAlone), year),
    soft: true,
    recurs: true,
  },
  {
    pattern: new RegExp(String.raw`${YEAR}の?\s*(\d{1,2})月`),
    span: ([, year, month], now) => monthRangeUtc(yearOf(year!, now), Number(month)),
  },
  {
    pattern: new RegExp(`${COUNTED_YEAR}(度)?`),
    span: ({ 1: year, 2: isFiscal, input }, now) => {
      if (/\d{4}年\s*\d/.test(input)) return null
      return (isFiscal ? fiscalYear : wholeYear)(yearOf(year!, now))
    },
  },
  {
    pattern: /(一?昨|前|今)年度/,
    span: ([, which], now) => {
      const current = now.getUTCFullYear() - (now.getUTCMonth() < 3 ? 1 : 0)
      return fiscalYear(current - ['今', '昨', '一昨'].indexOf(which === '前' ? '昨' : which!))
    },
  },
  { pattern: /半年前/, ...halfYearAgo },
  {
    pattern:
      /((?<!\d)\d+|十一|十二|十|一|二|三|四|五|六|七|八|九|数)\s*(?:(?:ヶ|か|カ|ケ|箇|ヵ)\s*)?(月|週間|週|日|年)\s*(?:くらい|ほど|ぐらい)?前/,
    span: unitsAgo,
    meant: dayMeant,
    soft: true,
  },
  {
    pattern: new RegExp(
      String.raw`(?:ここ|この|過去|直近|最近)の?\s*${JAPANESE_COUNT}(?:(日|週|年)|[ヶかカケ箇ヵ]\s*(月))間?`,
    ),
    span: ([, count, unit, month], now) => unitsUpToNow(count, (unit ?? month)!, now),
  },
  { pattern: /(?:ここ|この|過去|直近|最近)の?\s*半年/, span: (_, now) => unitsUpToNow('6', '月', now) },
  {
    pattern: /(先々|先|今)週の?\s*([日月火水木金土])曜日?/,
    span: ([, which, weekday], now) => calendarWeek(now, ['今', '先', '先々'].indexOf(which!), weekday),
  },
  { pattern: /(前|今)四半期/, span: (match, now) => quarter(now, match[1] === '前' ? 1 : 0) },
  { pattern: /先々月/, ...monthBeforeLast },
  { pattern: /先月/, ...lastMonth },
  { pattern: /今月/, ...thisMonth },
  { pattern: /先々週/, ...weekBeforeLast },
  { pattern: /先週/, ...lastWeek },
  { pattern: /今週/, ...thisWeek },
  { pattern: /一昨日|おととい/, ...dayBeforeYesterday },
  { pattern: /昨日|昨夜|昨晩/, ...yesterday },
  { pattern: /今日|本日|今朝/, ...today },
  { pattern: /一昨年|おととし/, ...yearBeforeLast },
  { pattern: /去年|昨年/, ...lastYear },
  { pattern: /今年/, ...thisYear },
  japaneseInterval,
  {
    pattern:
      /(?<month>(?<!\d|[\d元来]年の?)(\d{1,2})\s*月)\s*(?:に|の|は|中|頃|ごろ|上旬|中旬|下旬|末|初め|(?=から|以降|以来))/,
    span: (match, now) => {
      const month = Number(match[2])
      return month >= 1 && month <= 12 ? monthRangeUtc(resolveMonthYear(now, month, false), month) : null
    },
    recurs: true,
  },
  {
    pattern: new RegExp(
      String.raw`(?<![\d月])(\d{1,2})日(?=[のに]|から|以[降来])|\b(?:on|since) the (\d{1,2})(?:st|nd|rd|th)\b(?!\s+(?:of\s+)?(?:${MONTH})\b)(\s+(?:of\s+)?last month\b)?`,
    ),
    span: ([, japanese, english, last], now) =>
      lastDayNumbered(Number(japanese ?? english), now, Boolean(last)),
    soft: true,
    recurs: true,
  },
  {
    pattern: /(?:前の)?([日月火水木金土])曜日?/,
    span: (match, now) => lastWeekday(weekdayOf(match[1]!), now),
    soft: true,
    recurs: true,
  },
  { pattern: /最近/, ...recently },
  { pattern: /\bhalf a year ago\b/, ...halfYearAgo },
  {
    pattern:
      /\b(\d+|a|an|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|couple(?: of)?|few|several)\s+(day|week|month|year)s?\s+ago\b/,
    span: unitsAgo,
    meant: dayMeant,
    soft: true,
  },
  englishInterval,
  {
    pattern:
      /\b(january|february|march|april|may|june|july|august|september|october|november|december|jan|feb|mar|apr|jun|jul|aug|sept|sep|oct|nov|dec)\s+(\d{1,2})(?:st|nd|rd|th)?\b(?:,?\s+(?:of\s+)?(20\d{2}|(?:last|this) year)\b)?/,
    span: ([, month, day, year], now) => calendarDay(now, monthOfName(month!), Number(day), year),
    soft: true,
    recurs: true,
  },
  {
    pattern:
      /\b(\d{1,2})(?:st|nd|rd|th)?\s+(?:of\s+)?(january|february|march|april|may|june|july|august|september|october|november|december|jan|feb|mar|apr|jun|jul|aug|sept|sep|oct|nov|dec)\b(?:,?\s+(?:of\s+)?(20\d{2}|(?:last|this) year)\b)?/,
    span: ([, day, month, year], now) => calendarDay(now, monthOfName(month!), Number(day), year),
    soft: true,
    recurs: true,
  },
  {
    pattern:
      /\b(?:((?:last|this) year),?\s+)?(in|during|on|of|last|this past|this|since|between|from|back in|around|early|late|mid)\s+(?<month>january|february|march|april|may|june|july|august|september|october|november|december|jan|feb|mar|apr|jun|jul|aug|sept|sep|oct|nov|dec)\b(?:\s+(?:of\s+)?(\d{4}|(?:last|this) year))?/,
    span: namedMonth,
    recurs: true,
  },
  {
    // Without "may", which is more often the verb.
    pattern:
      /\b(january|february|march|april|june|july|august|september|october|november|december)\s+(?:of\s+)?(\d{4}|(?:last|this) year)\b/,
    span: (m, now) => monthRangeUtc(yearOf(m[2]!, now), monthOfName(m[1]!)),
  },
  {
    pattern: /\b(in|during|since)\s+(20\d{2})\b/,
    span: match => wholeYear(Number(match[2])),
  },
  {
    pattern: new RegExp(
      String.raw`\b(?:the last|past|last(?=\s+${COUNT}\b))(?:\s+(${COUNT}))?\s+(day|week|month|year)s?\b(?!\s+(?:of|before)\b)`,
    ),
    span: ([, count, unit], now) => unitsUpToNow(count, unit!, now),
  },
  {
    pattern:
      /\b(?:(sun|mon|tues|wednes|thurs|fri|satur)day\s+(?:of\s+)?(last|this)\s+week|(last|this)\s+week(?:['’]s|\s+on)?\s+(sun|mon|tues|wednes|thurs|fri|satur)day)\b/,
    span: ([, day, which, week, weekday], now) =>
      calendarWeek(now, (which ?? week) === 'last' ? 1 : 0, day ?? weekday),
  },
  { pattern: /\b(?:the )?week before last\b/, ...weekBeforeLast },
  { pattern: /\b(?:the )?month before last\b/, ...monthBeforeLast },
  { pattern: /\b(?:the )?year before last\b/, ...yearBeforeLast },
  { pattern: /\b(last|this) quarter\b/, span: (match, now) => quarter(now, match[1] === 'last' ? 1 : 0) },
  { pattern: /\blast month\b/, ...lastMonth },
  { pattern: /\bthis month\b/, ...thisMonth },
  { pattern: /\blast week\b(?!\s+of\b)/, ...lastWeek },
  { pattern: /\bthis week\b/, ...thisWeek },
  {
    pattern:
      /\b(?:(?:on|last|this past|since)\s+|(?=\w+day['’]s\b))(sun|mon|tues|wednes|thurs|fri|satur)day\b/,
    span: (match, now) => lastWeekday(weekdayOf(match[1]!), now),
    soft: true,
    recurs: true,
  },
  { pattern: /\bday before yesterday\b/, ...dayBeforeYesterday },
  { pattern: /\b(?:yesterday|last night)\b/, ...yesterday },
  { pattern: /\b(?:today|this (?:morning|afternoon|evening))\b/, ...today },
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
    if (!match || (form.recurs && isAhead && !/\d{4}|年|year/.test(match[0]))) continue
    const span = form.span(match, now)
    if (!span?.every(isWritable)) continue
    const from = Math.min(...span)
    if (from > +now) continue
    const rangeOf = (days: Span): TimeRange => {
      const to = isSince(lower, match) ? +now : Math.min(Math.max(...days), +now)
      return { from: dayOf(Math.min(...days)), to: dayOf(to), source: 'parsed' }
    }
    return {
      range: rangeOf(span),
      meant: rangeOf(form.meant?.(now, match) ?? span),
      soft: form.soft ?? false,
      mayBeNext: Boolean(
        form.soft && form.recurs && !isSince(lower, match) && !/last|past|前|\d{4}|年|year/.test(match[0]),
      ),
      lastTime,
      ageDays: Math.max(0, Math.round((+now - from) / DAY_MS)),
      matched: match[0],
      month: (!/\d{4}|last|past|since|back/.test(match[0]) && match.groups?.month) || null,
    }
  }
  return {
    range: null,
    meant: null,
    soft: false,
    mayBeNext: false,
    lastTime,
    ageDays: null,
    matched: null,
    month: null,
  }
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
