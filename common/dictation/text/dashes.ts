// Recognition and models scatter dashes that typed text rarely wants.
import type { AppCategory } from '../types.ts'
import { hasJapanese, isJapaneseLine, JAPANESE } from './japanese.ts'
import { ALNUM, isTechnical, pattern, wordSet } from './word-lists.ts'

const DASH = '[‒–—―]'
const GAP = '[ \\t]*'
const SPACED_HYPHEN = '[ \\t]+-[ \\t]+'
const NUMBER = String.raw`\d(?:[ \t]?[AaPp]\.?[Mm]\.?)?%?`
const AMOUNT = String.raw`[$¥€£]?\d`

const DASH_TALK = /\be[mn][ -]?dash|\bhyphen\b|エムダッシュ|エンダッシュ|ダッシュ記号|ハイフン/i
const CALENDAR_WORDS =
  wordSet(`monday tuesday wednesday thursday friday saturday sunday mon tue tues wed thu thur
  thurs fri sat sun january february march april may june july august september october november december jan feb
  mar apr jun jul aug sep sept oct nov dec`)

const RANGE_TO_NEGATIVE = pattern('g')`(${NUMBER})(?:${GAP}${DASH}${GAP}|${SPACED_HYPHEN})(?=[-−]${AMOUNT})`
const RANGE = pattern('g')`(${NUMBER})(?:${GAP}${DASH}${GAP}|${SPACED_HYPHEN})(?=${AMOUNT})`
/**
 * This also matches a tight hyphen between digits, so joinRanges converts it only if Japanese
 * stands within three characters before or four behind.
 */
const JAPANESE_RANGE = pattern('g')`(?<=\d\p{sc=Han}?)${GAP}(?:${DASH}|-)${GAP}(?=\d)`
/**
 * The second word is only looked at, not consumed, so it can begin the next pair: "Mon - Tue -
 * Wed" becomes "Mon-Tue-Wed".
 */
const WORD_PAIR = pattern('g')`(?<!${ALNUM})([A-Za-z]+)[ \t]+(?:${DASH}|--?)[ \t]+(?=([A-Za-z]+))`
const TIGHT_SHORT_DASH = pattern('g')`(?<=(${ALNUM}))[‒–](?=(${ALNUM}))`
/**
 * The lookarounds capture the words on both sides for isShortToken, which turns "Mon—Fri" into
 * "Mon-Fri" but leaves a dash between longer words to dropPauses.
 */
const TIGHT_LONG_DASH = pattern('g')`[—―](?<=(${ALNUM}+).)(?=(${ALNUM}+))`
const JAPANESE_PAUSE = pattern(
  'g',
)`(?<=${JAPANESE})(?:${GAP}(?:${DASH}+|-{2,})${GAP}|[ \t]+[-ー][ \t]+)(?=${JAPANESE})`
const ANY_DASHES = `(?:${DASH}+|-+)`
const BESIDE_JAPANESE = pattern(
  'g',
)`(?<=${JAPANESE})${GAP}${ANY_DASHES}(?:[ \t]+|$)|(?:^|[ \t]+)${ANY_DASHES}${GAP}(?=${JAPANESE})`
/**
 * Only the spaced hyphen captures its neighbours. For the other forms both are empty, which is no
 * short token, so those dashes are never kept as part of a name.
 */
const PAUSE = pattern(
  'g',
)`${GAP}${DASH}+${GAP}|(?<=\S)[ \t]+-{1,3}(?<=(${ALNUM}*)[ \t]+-+)[ \t]+(?=\S)(?=(${ALNUM}*))|(?<=${ALNUM})-{2,3}(?=${ALNUM})`

export const isCalendarWord = (word: string) => CALENDAR_WORDS.has(word.toLowerCase())
/**
 * Short are also "5pm", a single letter and "B12".
 */
const isShortToken = (token: string) =>
  isCalendarWord(token) || /^(?:\d+\p{L}*|\p{L}|(?=.*\d)[\p{L}\p{N}]{2,6})$/u.test(token)

export function normalizeDashes(text: string, context: { category: AppCategory; spoken?: string }): string {
  if (isTechnical(context.category)) return text
  const plain = text.replace(/[‐‑]/g, '-')
  // Someone who speaks of dashes by name wants them in the text, so only the special hyphens are
  // made plain.
  if (DASH_TALK.test(context.spoken ?? '')) return plain
  // The order matters, innermost first. If pauses went before ranges, "5 – 7" would become "5, 7"
  // instead of "5-7"; bullets are numbered before a dash at the start of a Japanese line is
  // dropped.
  return dropPauses(dropJapanesePauses(joinRanges(numberBullets(plain))))
    .replace(/ {2,}/g, ' ')
    .replace(/,\s*,/g, ',')
    .replace(/、\s*、/g, '、')
}

function numberBullets(text: string): string {
  let count = 0
  const lines = text.split('\n').map(line => {
    const item = /^[ \t]*[-*•][ \t]+(\S.*)/.exec(line)?.[1]
    // Any line that is no item, even a blank one, starts the count again at 1.
    count = item ? count + 1 : 0
    return item ? `${count}. ${item}` : line
  })
  return lines.join('\n')
}

/**
 * A negative amount must keep its sign, so "5 – -3" becomes "5 to -3".
 */
function joinRanges(text: string): string {
  return text
    .replace(RANGE_TO_NEGATIVE, '$1 to ')
    .replace(RANGE, '$1-')
    .replace(/(?<=\d)ー(?=\d)/g, '-')
    .replace(JAPANESE_RANGE, (dash, at: number, all: string) =>
      hasJapanese(all.slice(Math.max(0, at - 3), at + dash.length + 4)) ? '-' : dash,
    )
    .replace(WORD_PAIR, (match, a, b) => (isCalendarWord(a) && isCalendarWord(b) ? `${a}-` : match))
    .replace(TIGHT_SHORT_DASH, (dash, a, b) => (hasJapanese(a) && hasJapanese(b) ? dash : '-'))
    .replace(TIGHT_LONG_DASH, (dash, a, b) => (isShortToken(a) && isShortToken(b) ? '-' : dash))
}

function dropJapanesePauses(text: string): string {
  return text
    .replace(JAPANESE_PAUSE, '、')
    .replace(/.+/g, line => (isJapaneseLine(line) ? line.replace(BESIDE_JAPANESE, '') : line))
}

function dropPauses(text: string): string {
  return text.replace(PAUSE, (dash, a = '', b = '', at: number, all: string) => {
    // "A - 17 - B" is a name
    if (isShortToken(a) && isShortToken(b)) return dash
    // The edges of the text count as line breaks, where a dash leaves nothing behind.
    const before = all[at - 1] ?? '\n'
    const after = all[at + dash.length] ?? '\n'
    // A mark behind the dash is checked first and makes the dash vanish. After a comma a space is
    // enough: "Well, — yes" becomes "Well, yes".
    if (/[.,!?;:。、！？\n]/.test(after)) return ''
    if (/[,;:、]/.test(before)) return ' '
    if (before === '\n') return ''
    // the Russian "is"
    return /\p{sc=Cyrillic}/u.test(before + after) ? dash : ', '
  })
}
