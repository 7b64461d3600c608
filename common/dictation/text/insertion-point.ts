// How dictated text fits to what stands before the caret.
import type { AppCategory } from '../types.ts'
import { hasHan, hasKana } from './japanese.ts'
import type { PolishContext } from './pipeline.ts'
import { endsUnfinished, isCompleteSentence, withoutClosingMarks } from './sentences.ts'
import { isTechnical, upperFirst, wordSet } from './word-lists.ts'

/** Written in lower case inside a sentence; any other capitalised word may be a name. */
export const COMMON_WORDS =
  wordSet(`a an the and but or so then also just maybe probably actually really still even only
  now here there this that these those it its we you he she they my our your his her their what which who when
  where why how if because as at in on to for with from by of about after before is are was were be been do does
  did have has had can could would should will may might must let lets please thanks thank yes yeah no not all any
  some every each more most other another same such very much many few one two three first next last make get go
  see know think want need like send check call ask tell give take keep try use look find put add move fix honestly
  basically obviously anyway anyways otherwise though however perhaps definitely hopefully apparently luckily
  unfortunately fortunately sorry okay ok well`)
/**
 * adjustFirstWord looks at what follows one of these before it takes away the capital.
 */
export const NAME_WORDS = wordSet('may will mark bill sue pat grace hope joy rose june april august')
const AFTER_A_NAME =
  /^(?:\s+(?:is|was|has|had|and|or|said|says|told|will|would|can|could)\b|\s*['’]s\b|[\s.!?,;:]*$)/i

const SENTENCE_END = /[.!?。！？…]$/
/** Field text this long was cut by the helper, so a longer paste shows only its tail in it. */
const CUT_FIELD_CHARS = 290

/**
 * Only blanks may follow the last character, so a line break ends the sentence, as does an empty
 * field. After our own paste the answer is no, even if the paste has no full stop.
 */
export function midSentence(before: string | undefined, ownPaste = false): boolean {
  return !ownPaste && /[\p{L}\p{N},;:、][ \t\u00a0]*$/u.test(before ?? '')
}

export function isFinishedPaste(text: string, spoken = ''): boolean {
  const bare = withoutClosingMarks(text)
  if (SENTENCE_END.test(bare)) return true
  if (!bare || endsUnfinished(bare)) return false
  // The full stop may have been dropped from the text, so the spoken form is asked as well.
  return isCompleteSentence(bare) || /[.!?。！？]$/.test(withoutClosingMarks(spoken))
}

/** The field still ends with our last paste, a finished sentence that was written without its mark. */
export function continuesOwnPaste(before: string | undefined, pasted: string, finished: boolean): boolean {
  const field = (before ?? '').trimEnd()
  const whole = pasted.trim()
  if (!finished || !field || whole.length < 2 || SENTENCE_END.test(whole)) return false
  // A cut field can't contain the whole paste, so the test is turned round: the paste must end
  // with the field.
  if (field.length >= CUT_FIELD_CHARS && whole.length > field.length) return whole.endsWith(field)
  if (!field.endsWith(whole)) return false
  // The character before the paste must not belong to the same word: "tomorrow" ends with "row",
  // but the "r" in front shows that this isn't our paste. Undefined means that the paste fills the
  // field.
  const joint = field.at(-whole.length - 1)
  return joint === undefined || /[\s\p{P}]/u.test(joint) || hasKana(joint + whole[0])
}

export function insertSeparator(
  text: string,
  before: string | undefined,
  category: AppCategory,
  ownPaste = false,
): string {
  // Spreading splits by code point, so an emoji isn't cut in half.
  const last = [...(before ?? '')].at(-1)
  const [first] = text
  if (!before || !last || !first || isTechnical(category)) return ''
  // Our last paste had no mark of its own, so the separator supplies it: "See you" followed by
  // "Bring a pen" is joined with ". ". This must come before the next check, which returns nothing
  // for Japanese.
  if (ownPaste && /^[\p{L}\p{N}]{2}$/u.test(last + first)) {
    if (!hasKana(last) && !hasHan(last)) return '. '
    // Han characters alone don't tell Japanese from Chinese, so "。" needs kana somewhere before
    // the caret.
    return hasKana(before) ? '。' : ' '
  }
  if (hasKana(last + first) || hasHan(last)) return ''
  return /[\p{L}\p{M}\p{N}.,;:!?)\]”’]/u.test(last) && /[\p{L}\p{N}"'“‘(]/u.test(first) ? ' ' : ''
}

export function adjustFirstWord(text: string, { category, before, ownPaste }: PolishContext): string {
  if (isTechnical(category)) return text
  if (ownPaste) return upperFirst(text)
  if (!midSentence(before)) return text
  // Capitals after the first letter prevent a match, so "API" is left alone.
  const word = /^[A-Za-z][a-z]*(?=[\s,.!?;:'’]|$)/.exec(text)?.[0].toLowerCase()
  if (!word || !COMMON_WORDS.has(word)) return text
  const rest = text.slice(word.length)
  return NAME_WORDS.has(word) && AFTER_A_NAME.test(rest) ? text : word + rest
}

export function startsWithUncommonCapital(
  text: string,
  before: string | undefined,
  ownPaste = false,
): boolean {
  const word = /^[A-Z][a-z]+(?![\p{L}\p{N}])/u.exec(text.trim())?.[0]
  return midSentence(before, ownPaste) && word !== undefined && !COMMON_WORDS.has(word.toLowerCase())
}

/** In a terminal a line break would run the line. */
export function sanitizeForInsert(text: string, category?: AppCategory): string {
  // Line breaks become spaces first, because the next step lets a line feed through. Outside a
  // terminal that step turns "\r\n" into "\n" and leaves tabs in place.
  const lines = category === 'terminal' ? text.replace(/[\r\n]+/g, ' ') : text
  return lines.replace(/(?![\t\n])\p{Cc}/gu, '')
}
