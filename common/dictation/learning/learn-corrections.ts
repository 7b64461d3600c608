// Finds, in how the user edited a dictated text, the words that recognition got wrong.
import { isCalendarWord } from '../text/dashes.ts'
import { COMMON_WORDS } from '../text/insertion-point.ts'
import { hasJapanese } from '../text/japanese.ts'
import { diffTokens, diffTokenTexts, joinDiffTokens } from '../text/tokens.ts'

interface Correction {
  from: string
  to: string
}

interface CorrectionCandidate extends Correction {
  /** Clearly a name that was misheard: learned the first time it is seen. */
  immediate: boolean
}

interface Hunk {
  from: string[]
  to: string[]
}

const MAX_TEXT_CHARS = 2000
/** Above this the user rewrote the text rather than corrected it. */
const MAX_CHANGE_RATIO = 0.4
const MAX_HEARD_WORDS = 4
const MAX_TERM_CHARS = 40

function changeRatio(before: string, after: string): number {
  const [a, b] = [[...before], [...after]]
  let row = Array.from({ length: b.length + 1 }, (_, j) => j)
  a.forEach((character, i) => {
    const next = [i + 1]
    for (let j = 0; j < b.length; j++) {
      next.push(Math.min(next[j]! + 1, row[j + 1]! + 1, row[j]! + (character === b[j] ? 0 : 1)))
    }
    row = next
  })
  return row[b.length]! / Math.max(a.length, b.length, 1)
}

/** The replacements between two token lists; pure insertions and deletions teach nothing. */
function wordDiff(a: readonly string[], b: readonly string[]): Hunk[] {
  const common = Array.from({ length: a.length + 1 }, () => new Uint16Array(b.length + 1))
  for (let i = a.length - 1; i >= 0; i--) {
    for (let j = b.length - 1; j >= 0; j--) {
      common[i]![j] =
        a[i] === b[j] ? common[i + 1]![j + 1]! + 1 : Math.max(common[i + 1]![j]!, common[i]![j + 1]!)
    }
  }
  const hunks: Hunk[] = [{ from: [], to: [] }]
  for (let i = 0, j = 0; i < a.length || j < b.length; ) {
    const open = hunks.at(-1)!
    if (a[i] === b[j]) {
      hunks.push({ from: [], to: [] })
      i++
      j++
    } else if (j < b.length && (i === a.length || common[i]![j + 1]! >= common[i + 1]![j]!))
      open.to.push(b[j++]!)
    else open.from.push(a[i++]!)
  }
  return hunks.filter(hunk => hunk.from.length > 0 && hunk.to.length > 0)
}

function indexOfSequence(list: readonly string[], sequence: readonly string[]): number {
  for (let i = 0; i + sequence.length <= list.length; i++) {
    if (sequence.every((token, offset) => list[i + offset] === token)) return i
  }
  return -1
}

/** Japanese tokens are single characters: a corrected one is widened to the word that it stands in. */
function widenCorrection(before: string[], after: string[], from: string[], to: string[]): Hunk {
  const i = indexOfSequence(before, from)
  const j = indexOfSequence(after, to)
  if (i < 0 || j < 0) return { from, to }
  const widens = (a = '', b = '') => a === b && /[\p{sc=Han}\p{sc=Katakana}ー]/u.test(a)
  let left = 0
  let right = 0
  while (widens(before[i - left - 1], after[j - left - 1])) left++
  while (widens(before[i + from.length + right], after[j + to.length + right])) right++
  return {
    from: before.slice(i - left, i + from.length + right),
    to: after.slice(j - left, j + to.length + right),
  }
}

/** The letters that are heard, so that "Katherine" is like "Catherine". */
const lettersHeard = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\p{M}\s'’]/gu, '')
    .replace(/ph|v/g, 'f')
    .replace(/ck|[cq]/g, 'k')
    .replace(/z/g, 's')
    .replace(/(?<=.)[hw]/g, '')
    .replace(/(?<=.)y/g, 'i')
    .replace(/(?<=[^aeiou]{2})e$/, '')
    .replace(/(.)\1+/g, '$1')

const consonantsHeard = (text: string) =>
  lettersHeard(text)
    .replace(/^[aeiou]/, '*')
    .replace(/(?<=.)[aeiou]/g, '')
    .replace(/(.)\1+/g, '$1')

/** From 0, alike, to 1. A change of mind must not be learned as a word that was misheard. */
function soundDifference(from: string, to: string): number {
  const spelling = changeRatio(from.toLowerCase(), to.toLowerCase())
  return spelling > 0.75 ? 1 : changeRatio(consonantsHeard(from), consonantsHeard(to))
}

/** "Tom" may be changed to "Tim" because somebody else is meant. */
const isOtherName = (from: string, to: string) =>
  startsWithUppercase(from) && lettersHeard(from) !== lettersHeard(to)

/** Replacing one everywhere would spoil other sentences. */
const isEverydayWord = (word: string) => COMMON_WORDS.has(word.toLowerCase()) || isCalendarWord(word)

const startsWithUppercase = (text: string): boolean => /^\p{Lu}/u.test(text)
const hasNonWordSymbols = (text: string): boolean => /\p{L}/u.test(text) && /[^\p{L}\p{M}\s'’]/u.test(text)

function atSentenceStart(text: string, token: string): boolean {
  const first = diffTokens(text).find(each => each.t === token)
  if (!first) return false
  const before = text.slice(0, first.at)
  const said = before.trimEnd()
  return !said || /[.!?。！？]$/.test(said) || before.includes('\n', said.length)
}

export function learnCorrections(inserted: string, edited: string): CorrectionCandidate[] {
  if ([inserted, edited].some(text => !text.trim() || text.length > MAX_TEXT_CHARS)) return []
  if (changeRatio(inserted, edited) > MAX_CHANGE_RATIO) return []
  const before = diffTokenTexts(inserted)
  const after = diffTokenTexts(edited)
  return wordDiff(before, after).flatMap(changed => {
    const japanese = [...changed.from, ...changed.to].some(hasJapanese)
    const hunk = japanese ? widenCorrection(before, after, changed.from, changed.to) : changed
    if (!japanese && hunk.from.length > MAX_HEARD_WORDS) return []
    const from = joinDiffTokens(hunk.from)
    const to = joinDiffTokens(hunk.to)
    if (/^\d+$/.test(to) || [from, to].some(text => text.length > MAX_TERM_CHARS || hasNonWordSymbols(text)))
      return []
    const onlyCase = from.toLowerCase() === to.toLowerCase()
    if (onlyCase && atSentenceStart(edited, hunk.to[0]!)) return []
    if (japanese || onlyCase) return { from, to, immediate: false }
    const difference = soundDifference(from, to)
    if (isEverydayWord(from) || difference > 0.5) return []
    const oneWord = hunk.from.length === 1 && hunk.to.length === 1
    const isMisheard = oneWord && difference === 0 && startsWithUppercase(to) && !isOtherName(from, to)
    return { from, to, immediate: isMisheard }
  })
}

/** Decides when a correction has been seen often enough. Each is learned once. */
export class CorrectionTally {
  readonly #seen = new Set<string>()
  readonly #learned = new Set<string>()

  take(candidates: readonly CorrectionCandidate[]): Correction[] {
    return candidates.flatMap(({ from, to, immediate }) => {
      const key = `${from.toLowerCase()}\0${to}`
      const learn = !this.#learned.has(key) && (immediate || this.#seen.has(key))
      this.#seen.add(key)
      if (learn) this.#learned.add(key)
      return learn ? { from, to } : []
    })
  }
}
