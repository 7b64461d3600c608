// When the language model is asked to clean a text, what it is sent, and what is done to its answer.
import { styleFor } from '../settings.ts'
import type { AppCategory, WritingStyle } from '../types.ts'
import { restoreDictionaryVariants } from './dictionary.ts'
import { startsWithUncommonCapital } from './insertion-point.ts'
import { hasHanOrKana } from './japanese.ts'
import { applyLatinNames, hasJapaneseNameCandidate, hasUnresolvedJapaneseName } from './latin-names.ts'
import { type CleanupContext, llmCleanupInput, polishDictatedText } from './pipeline.ts'
import { isConfidentQuestion, looksLikeQuestion } from './questions.ts'
import { countSentences } from './sentences.ts'
import { cleanupLanguage, countWords } from './tokens.ts'
import { isTechnical, pattern, wholeWord } from './word-lists.ts'

/**
 * Optional fields are left out when they don't apply, not sent as undefined or false.
 */
export interface CleanRequest {
  text: string
  lang: 'ja' | 'en' | 'mixed'
  appCategory: AppCategory
  style: WritingStyle
  before?: string
  dictionaryHints: string[]
  latinNames?: true
}

const LONG_ENOUGH_WORDS = 8
const HEDGES = ['like', 'you know', 'i guess', 'kind of', 'sort of', 'basically', 'literally']
const CORRECTIONS = ['actually', 'i mean', 'sorry', 'scratch that', 'wait']
const SIGNALS = [
  pattern('i')`${wholeWord([...HEDGES, ...CORRECTIONS])}`,
  /(?:^|[,，、])\s*no\s*[,，、]\s*\S/i,
  /まあ|あの|なんか|(?:^|[、,，\s])いや|じゃなくて|ではなくて|じゃない[、,]|間違え|訂正/,
  /[一二三四五六七八九十\p{Nd}]つ目/u,
]
/**
 * The "g" flag makes `match` return the hits themselves, so their number can be compared with two.
 * One "first" proves no list.
 */
const LIST_WORD = pattern(
  'gi',
)`${wholeWord(['(?:first|second|third)(?:ly)?', 'finally', 'number (?:one|two)'])}`

/** Whether the model is worth the wait. */
export function needsLlmCleanup(text: string, context: CleanupContext): boolean {
  // These checks and the list check come before the technical exit, so a long or corrected text
  // goes to the model for code as well.
  if (countWords(text) >= LONG_ENOUGH_WORDS || SIGNALS.some(signal => signal.test(text))) return true
  if ((text.match(LIST_WORD)?.length ?? 0) >= 2) return true
  // From here on the reasons concern prose, such as names, several sentences, questions and
  // capitals; a technical field doesn't wait for the model because of them.
  if (isTechnical(context.category)) return false
  if (context.latinNames && hasUnresolvedJapaneseName(text, context.dictionary)) return true
  if (countSentences(text) > 1) return true
  // "Do you have a minute" looks like a question but may be unfinished, so the model decides. "Are
  // you free tomorrow?" is clear enough for the local rules.
  if (!hasHanOrKana(text) && looksLikeQuestion(text) && !isConfidentQuestion(text)) return true
  return startsWithUncommonCapital(text, context.before, context.ownPaste)
}

/** `sendBefore` is the field text that may leave the computer; the context's own never does. */
export function buildCleanRequest(
  spoken: string,
  context: CleanupContext,
  dictionaryHints: string[],
  sendBefore?: string,
): CleanRequest {
  // Language and name flag are judged on this cleaned text, not on what was heard, so they
  // describe what the model really receives.
  const text = llmCleanupInput(spoken, context)
  return {
    text,
    lang: cleanupLanguage(text),
    appCategory: context.category,
    style: context.style ?? styleFor(context.category),
    ...(sendBefore && { before: context.ownPaste ? withSentenceEnd(sendBefore.trimEnd()) : sendBefore }),
    dictionaryHints,
    ...(context.latinNames && hasJapaneseNameCandidate(text) && { latinNames: true }),
  }
}

/**
 * Our own earlier insertion may lack its final mark, as chat style drops it. "了解です " is trimmed
 * and sent as "了解です。", so the model sees a finished sentence.
 */
const withSentenceEnd = (text: string) => text + (hasHanOrKana(text.slice(-1)) ? '。' : '.')

export function finishModelAnswer(answer: string, spoken: string, context: CleanupContext): string {
  const named = context.latinNames ? applyLatinNames(answer.trim(), context.dictionary) : answer.trim()
  // `fromModel` switches `polishDictatedText` to the repairs made for answers, which compare with
  // the spoken text. The local joining of split clauses and the collapsing of repeated words are
  // skipped then.
  const polished = polishDictatedText(named, { ...context, spoken, fromModel: true })
  // Comes last, because the model got heard variants unchanged and may have kept them: "cooper
  // netties" still becomes "Kubernetes".
  return restoreDictionaryVariants(polished, context.dictionary)
}
