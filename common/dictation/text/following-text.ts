// How dictated text fits to what follows it on its line.
import { matchSnippet } from './dictionary.ts'
import { COMMON_WORDS, isFinishedPaste, midSentence } from './insertion-point.ts'
import type { CleanupContext } from './pipeline.ts'
import { isNonSentencePeriod, sentenceMark } from './sentences.ts'
import { countWords } from './tokens.ts'
import { isTechnical } from './word-lists.ts'

type Place = Pick<
  CleanupContext,
  'category' | 'before' | 'ownPaste' | 'replaced' | 'after' | 'snippets' | 'languages'
>

/** More than these are seldom put in front of a name; they end the sentence that was begun there. */
const FEW_WORDS = 3

const QUOTES_AND_CLOSING = /^[\s"'\p{Pi}\p{Pf}\p{Pe}]+/u
const MARK = /^[\p{Terminal_Punctuation}…]/u
/** Not the beginning of an address. */
const LOWER_CASE_WORD = /^[\p{Ll}\p{M}'’-]+(?=\p{P}*(?:\s|$))/u
const FULL_STOP = /(?<!\.)\.$|。$/
/** The single letter of "plan B." is none. */
const ABBREVIATED = /\S\D\.$/
const WITHOUT_SPACES = String.raw`[\p{sc=Han}\u3000-\u30FF\uFF01-\uFF60]`
const NO_SPACE_AFTER = new RegExp(String.raw`(?:\s|${WITHOUT_SPACES})$`, 'u')
const NO_SPACE_BEFORE = new RegExp(`^${WITHOUT_SPACES}`, 'u')
const OPENING = /^(?:["\p{Pi}\p{Ps}]+[\p{L}\p{N}]|[\p{S}\p{Pd}@#])/u

/** The text is put into a sentence that has more to come. */
export function sentenceGoesOn(
  text: string,
  { before = '', ownPaste, replaced, after = '', languages }: Place,
): boolean {
  const isOpen = replaced ? midSentence(before + replaced) : midSentence(before, ownPaste)
  const rest = after.replace(QUOTES_AND_CLOSING, '')
  if (!rest) return isOpen && /^\s*\p{Pe}/u.test(after)
  if (MARK.test(rest) || LOWER_CASE_WORD.test(rest)) return true
  const [word] = /^\p{Lu}\p{Ll}*/u.exec(rest) ?? []
  if (!isOpen || !word) return isOpen
  // any other capitalised word may be a name, and in German any noun
  const isInFront = Boolean(replaced) || languages?.includes('de') || countWords(text) <= FEW_WORDS
  return !COMMON_WORDS.has(word.toLowerCase()) && isInFront
}

/** Ends the text with a space and a full stop, or without, as what follows asks for. */
export function fitToFollowingText(text: string, spoken: string, place: Place): string {
  const { category, before = '', replaced = '', after = '', snippets } = place
  if (!text.trim() || !after.trim() || isTechnical(category)) return text
  let fitted = text
  if (!matchSnippet(spoken, snippets))
    fitted = sentenceGoesOn(text, place)
      ? withoutSentenceEnd(text, after)
      : withSentenceEnd(text, spoken, after)
  if (NO_SPACE_AFTER.test(fitted) || NO_SPACE_BEFORE.test(after)) return fitted
  const isWordStart = /(?:^|\s)$/.test(before + replaced)
  return /^[\p{L}\p{N}]/u.test(after) || (isWordStart && OPENING.test(after)) ? `${fitted} ` : fitted
}

function withoutSentenceEnd(text: string, after: string): string {
  if (MARK.test(text.slice(-1)) && text.at(-1) === after.trimStart()[0]) return text.slice(0, -1)
  return ABBREVIATED.test(text) && isNonSentencePeriod(text, text.length - 1)
    ? text
    : text.replace(FULL_STOP, '')
}

/** A short chat message goes without its full stop, but not in front of another sentence. */
function withSentenceEnd(text: string, spoken: string, after: string): string {
  const isOpen = /[\p{L}\p{N}]$/u.test(text) && /^\s*[\p{L}\p{N}]/u.test(after)
  return isOpen && isFinishedPaste(text, spoken) ? text + sentenceMark(text) : text
}
