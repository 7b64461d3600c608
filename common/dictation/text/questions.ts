/*
 * Judges from English word order alone whether a sentence asks something, at two levels of
 * certainty. The strict test, isConfidentQuestion, looks at the first few words and then for a
 * second verb; the loose one, looksLikeQuestion, also accepts openings that might be orders.
 * isWholeQuestion adds to the strict test that the sentence doesn't break off at its end.
 * markInnerQuestions applies the strict test to sentences inside a text and leaves the last period
 * alone, since it needs more text after the period.
 */
import { hasJapanese } from './japanese.ts'
import { FUNCTION_WORDS, isNonSentencePeriod, withoutClosingMarks } from './sentences.ts'
import { lastWord, wordKey, wordSet } from './word-lists.ts'

const AUXILIARIES =
  wordSet(`is are was were am do does did can could would should will shall may might must have
  has had isn't aren't wasn't weren't don't doesn't didn't can't couldn't won't wouldn't shouldn't haven't hasn't
  hadn't`)
/** These also begin orders and conditions: "Do it now", "Had we known". */
const UNCERTAIN_AUXILIARIES = wordSet('do have did was had were should')
/** "May you live long" is a wish. */
const ONLY_WITH_I = wordSet('am may')
const PRONOUNS =
  wordSet(`i you we they he she it there anyone anybody someone somebody everyone everybody anything
  something everything y'all`)
const QUESTION_WORDS = wordSet('how what why when where who which whose')
const SUBJECTS =
  wordSet(`i you we they he she it there the my your our their his her its this that these those
  anyone someone everyone`)
/**
 * After "how" these push the auxiliary back: "how long will it take" has it third, "how many
 * people are coming" fourth.
 */
const HOW_WORDS = wordSet('many much long often far old soon big late early')
/** "What is the point is that…" is a clause. */
const SECOND_VERBS = wordSet(
  "does doesn't do don't is isn't was wasn't are were matters depends remains means",
)
const DANGLING_WORDS =
  wordSet(`a an the my your our their his her its and or but so than because if um uh is are
  was were be can could would should will i we they he she`)
const DEMONSTRATIVES = wordSet('this that these those')

const withoutOpeningMarks = (text: string) => text.replace(/^[\s"'“‘(]+/, '')
const firstWords = (text: string) => wordKey(withoutOpeningMarks(text)).split(/[\s,]+/)

/**
 * A comma, colon or semicolon rules a sentence out, since word order says little once there are
 * several clauses. Marks at the end are dropped first and don't count.
 */
export function isConfidentQuestion(sentence: string): boolean {
  const text = withoutOpeningMarks(sentence).replace(/(?<![.?!\s"'”’)])[.?!\s"'”’)]+$/, '')
  if (/[,;:]/.test(text)) return false
  const said = firstWords(text).map(word => word.replace(/[^a-z']/g, ''))
  const [w1 = '', w2 = '', w3 = '', w4 = ''] = said
  const oneVerbAfter = (count: number) => !said.slice(count).some(word => SECOND_VERBS.has(word))

  // "Can you come" passes. "Do you know" doesn't, though looksLikeQuestion accepts it.
  if (AUXILIARIES.has(w1))
    return PRONOUNS.has(w2) && !UNCERTAIN_AUXILIARIES.has(w1) && (!ONLY_WITH_I.has(w1) || w2 === 'i')
  if (!QUESTION_WORDS.has(w1)) return false
  if (w1 === 'how' && HOW_WORDS.has(w2)) {
    // A pronoun in third place means a statement: "how much you have grown".
    return AUXILIARIES.has(w3) ? oneVerbAfter(4) : !PRONOUNS.has(w3) && AUXILIARIES.has(w4) && oneVerbAfter(5)
  }
  // For "what is the point is that", the words from the fourth on hold a second "is", so it fails;
  // "what is the plan" passes.
  if (AUXILIARIES.has(w2)) return SUBJECTS.has(w3) && oneVerbAfter(3)
  // Here a noun stands before the auxiliary: "what time is it".
  return ['what', 'which', 'whose'].includes(w1) && AUXILIARIES.has(w3) && SUBJECTS.has(w4) && oneVerbAfter(4)
}

export function looksLikeQuestion(sentence: string): boolean {
  const [, leadIn, rest] = /^([^,]{1,12}),\s*(\S.*)/s.exec(sentence.trim()) ?? []
  // A short lead-in is skipped: "So, can you come" is judged by "can you come". If the rest fails,
  // the sentence is still judged from its own start.
  if (leadIn && rest && leadIn.trim().split(/\s+/).length <= 2 && looksLikeQuestion(rest)) return true
  const [w1 = '', w2 = ''] = firstWords(sentence)
  // "Don't wait" is an order, "don't you agree" is not.
  if ((w1 === 'do' && w2 === 'not') || (w1 === "don't" && !PRONOUNS.has(w2))) return false
  return AUXILIARIES.has(w1) || (QUESTION_WORDS.has(w1) && !PRONOUNS.has(w2))
}

function endsWithDanglingWord(text: string): boolean {
  const last = lastWord(withoutClosingMarks(text))
  if (DANGLING_WORDS.has(last)) return true
  // A question that opens with a question word may end on a preposition, as in "where are you
  // from", and "this" or "that" may end one too.
  return (
    FUNCTION_WORDS.has(last) && !DEMONSTRATIVES.has(last) && !QUESTION_WORDS.has(firstWords(text)[0] ?? '')
  )
}

export const isWholeQuestion = (sentence: string): boolean =>
  isConfidentQuestion(sentence) && !endsWithDanglingWord(sentence)

export function markInnerQuestions(text: string): string {
  return text.replace(
    /(?<![^.!?。！？\n])([^.!?。！？\n]+)\.(?=\s+\S)/g,
    (match, sentence: string, at: number) => {
      // The match starts with the sentence, so its length added to the offset gives the index of
      // the period.
      const asks = !hasJapanese(sentence) && isConfidentQuestion(sentence)
      return asks && !isNonSentencePeriod(text, at + sentence.length) ? `${sentence}?` : match
    },
  )
}
