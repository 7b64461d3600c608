// From what was heard to what is written. The order of the steps matters.
import type { CleanupTerm } from '../lexicon.ts'
import { styleFor } from '../settings.ts'
import type { AppCategory, WritingStyle } from '../types.ts'
import { capitalizeSentences, collapseRepeatedWords } from './capitals.ts'
import { applyRestarts, applySpokenCorrections } from './corrections.ts'
import { normalizeDashes } from './dashes.ts'
import { applyDictionary, applySnippetTriggers, matchSnippet, type SnippetRule } from './dictionary.ts'
import { isEnglish, removeFillers } from './fillers.ts'
import { adjustFirstWord } from './insertion-point.ts'
import {
  hasAsciiWord,
  hasHan,
  hasKana,
  japanesePunctuation,
  japaneseSpacing,
  joinJapaneseClauses,
  toHalfWidth,
} from './japanese.ts'
import { applyLatinNames } from './latin-names.ts'
import { PlaceholderHolder, protectAddresses, protectTerms } from './placeholders.ts'
import { markInnerQuestions } from './questions.ts'
import { afterModelRepairs, ensureSentenceEnd } from './sentence-end.ts'
import { joinSplitClauses } from './split-clauses.ts'
import { isTechnical, upperFirst } from './word-lists.ts'

export interface CleanupContext {
  category: AppCategory
  dictionary: readonly CleanupTerm[]
  snippets: readonly SnippetRule[]
  /** Absent: the category's default. */
  style?: WritingStyle
  /** The field's text before the caret, where it may be used. */
  before?: string
  /** That text ends with our own last insertion. */
  ownPaste?: boolean
  /** The end of what the text replaces there. */
  replaced?: string
  /** What will follow the text on its line, where that is known. */
  after?: string
  latinNames?: boolean
  /** Those that were recognised. Absent where nobody knows: rules about English words then leave the text alone. */
  languages?: readonly string[]
}

export interface PolishContext
  extends Pick<CleanupContext, 'category' | 'style' | 'before' | 'ownPaste' | 'languages'> {
  spoken?: string
  fromModel?: boolean
}

/** The text to insert when no model is asked, and when the model fails. */
export function cleanForInsert(spoken: string, context: CleanupContext): string {
  const snippet = matchSnippet(spoken, context.snippets)
  if (snippet) return snippet.text
  const local = localCleanup(spoken, context, { dictionary: true })
  if (!local) return ''
  const style = context.style ?? styleFor(context.category)
  return local.holder.restore(polishDictatedText(local.text, { ...context, style, spoken })).trim()
}

/** What the model is given. It gets the dictionary as hints, so heard variants stay as they are. */
export function llmCleanupInput(spoken: string, context: CleanupContext): string {
  const snippet = matchSnippet(spoken, context.snippets)
  if (snippet) return snippet.text
  const local = localCleanup(spoken, context, { dictionary: false })
  return (local ? local.holder.restore(local.text) : spoken.normalize('NFC')).trim()
}

/** Only fillers go, and the user's own words and snippets are put in. */
export function verbatimCleanup(spoken: string, context: CleanupContext): string {
  const snippet = matchSnippet(spoken, context.snippets)
  if (snippet) return snippet.text
  const holder = new PlaceholderHolder()
  const heard = closeUpMarks(applyLexicon(spoken.normalize('NFC'), context, holder, true), context)
  const text = removeFillers(heard, context.languages)
    .replace(/^[\s,]+/, '')
    .replace(/\s{2,}/g, ' ')
    .trim()
    .replace(/^[.!?,;:]+$/, '')
  return holder.restore(/^\s*\p{Lu}/u.test(spoken) ? upperFirst(text) : text).trim()
}

function applyLexicon(
  heard: string,
  context: CleanupContext,
  holder: PlaceholderHolder,
  dictionary: boolean,
): string {
  let text = applySnippetTriggers(protectTerms(heard, holder), context.snippets, holder)
  if (dictionary) text = applyDictionary(text, context.dictionary, holder)
  return context.latinNames && !isTechnical(context.category)
    ? applyLatinNames(text, context.dictionary)
    : text
}

/** Other languages have a space there, and so has "git add ." */
function closeUpMarks(text: string, { category, languages }: CleanupContext): string {
  return isEnglish(languages) && !isTechnical(category)
    ? text.replace(/(?<!\s)\s+(?=[,.!?;:]+["”]?(?!\S))/g, '')
    : text
}

/** The text still holds placeholders. Undefined when nothing was said. */
function localCleanup(
  spoken: string,
  context: CleanupContext,
  options: { dictionary: boolean },
): { text: string; holder: PlaceholderHolder } | undefined {
  const { category, languages } = context
  const holder = new PlaceholderHolder()
  const heard = applyLexicon(toHalfWidth(spoken.normalize('NFC')), context, holder, options.dictionary)
  let text = applySpokenCorrections(removeFillers(closeUpMarks(heard, context), languages))
  if (isEnglish(languages)) text = applyRestarts(text)
  text = text.replace(/^(?:[\s、。,]|\.(?!\p{L}))+/u, '').replace(/[ \t]+/g, ' ')
  if (!/[\p{L}\p{N}]/u.test(text)) return undefined
  if (hasKana(text)) text = japaneseSpacing(normalizeDashes(text, { category, spoken }))
  else if (hasHan(text) && !hasAsciiWord(text)) {
    // Chinese has a comma of its own
    if (languages?.includes('zh')) text = text.replace(/(?<=\p{sc=Han}),\s*/gu, '，')
    text = japanesePunctuation(text)
  }
  text = text.replace(/,(?=[.!?])/g, '').trim()
  if (isTechnical(category)) return { text, holder }
  const terms = context.dictionary.map(term => term.to)
  return { text: capitalizeSentences(text, terms, isEnglish(languages)), holder }
}

/** The last steps, for the local text and for the model's answer alike. */
export function polishDictatedText(given: string, context: PolishContext): string {
  const holder = new PlaceholderHolder(true)
  let text = protectAddresses(given.replace(/[\u00A0\u202F\u2007]/g, ' '), holder)
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
  if (!isTechnical(context.category)) {
    text = normalizeDashes(text, context)
    if (context.fromModel) text = afterModelRepairs(text, context.spoken)
    else {
      text = joinJapaneseClauses(joinSplitClauses(text))
      text = markInnerQuestions(isEnglish(context.languages) ? collapseRepeatedWords(text) : text)
    }
  }
  return holder.restore(adjustFirstWord(ensureSentenceEnd(text.trim(), context), context))
}
