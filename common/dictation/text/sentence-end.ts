/*
 * Settles the punctuation at the end of a text and mends small slips in model answers.
 * ensureSentenceEnd goes through its cases in order, from technical text and model text to
 * questions, short chats and whole sentences, and the first that applies decides.
 * afterModelRepairs passes an answer through a chain of steps, the last two of which compare it
 * with what was spoken. Both ask isWholeQuestion before they write a question mark.
 */
import { midSentence, NAME_WORDS } from './insertion-point.ts'
import { hasJapanese, JAPANESE } from './japanese.ts'
import type { PolishContext } from './pipeline.ts'
import { endsWithProtected, hasPlaceholder } from './placeholders.ts'
import { isWholeQuestion, looksLikeQuestion, markInnerQuestions } from './questions.ts'
import {
  countSentences,
  endsUnfinished,
  isCompleteSentence,
  isNonSentencePeriod,
  lastSentence,
  sentenceMark,
} from './sentences.ts'
import { joinSplitClauses } from './split-clauses.ts'
import { CLOSING_MARKS, isTechnical, pattern, upperFirst, words } from './word-lists.ts'

/** One that stands alone is a word: "git add ." */
const FINAL_PERIOD = /(?:(?<![.\s])\.|。)$/
/**
 * Doesn't match the last dot of an ellipsis.
 */
const SINGLE_PERIOD = /(?<!\.)\.$/
/**
 * The last line is a list item, such as "2. eggs", which gets no mark.
 */
const NUMBERED_LAST_LINE = /(?:^|\n)\d+[.)] .+$/
const EXPRESSIVE_END = pattern()`(?:[?!？！〜～…]|\.\.\.)${CLOSING_MARKS}*$`
/**
 * Closing marks may follow, so a period inside the final quotation marks counts.
 */
const MARKED_END = pattern()`[.。:;]${CLOSING_MARKS}*$`
const PERIOD_END = pattern()`[.。]${CLOSING_MARKS}*$`
const ANY_END = pattern()`(?:[.!?。！？:;…]|${CLOSING_MARKS})$`

/** Ends the text the way typed text of its kind ends. */
export function ensureSentenceEnd(given: string, context: PolishContext): string {
  // Line breaks stay: only blanks and tabs go.
  const text = given.replace(/(?<![ \t])[ \t]+$/, '')
  if (!text) return text
  if (isTechnical(context.category)) return text.replace(FINAL_PERIOD, '')

  // The period of "at 5 p.m." belongs to the word and must stay in `bare`. After a digit it may
  // go, so "option 2." can lose its period.
  const abbreviated = /\D\.$/.test(text) && isNonSentencePeriod(text, text.length - 1)
  const bare = abbreviated ? text : text.replace(FINAL_PERIOD, '')
  const shortChat = context.style === 'casual' && context.category === 'chat' && countSentences(text) <= 2
  // Model text has its own punctuation; just the final period of a short casual chat is taken off.
  if (context.fromModel) return shortChat ? bare : text
  if (EXPRESSIVE_END.test(text)) return text

  const isProtected = endsWithProtected(text)
  const mayAsk = !isProtected && !abbreviated && (SINGLE_PERIOD.test(text) || !MARKED_END.test(text))
  // This comes before the chat rule, so even a short chat gets its question mark: "can you send
  // it." becomes "can you send it?".
  if (mayAsk && sentenceMark(bare) === '.' && isWholeQuestion(lastSentence(bare))) return `${bare}?`
  if (shortChat) return bare
  if (isProtected || PERIOD_END.test(text) || /[\n:;]$/.test(text) || NUMBERED_LAST_LINE.test(text))
    return text

  // May be empty, in which case the text stays without a mark.
  const mark = sentenceMark(text)
  // a question that the rules can't confirm is left to the model
  if (endsUnfinished(text) || (mark === '.' && looksLikeQuestion(lastSentence(text)))) return text
  const { before = '', ownPaste, style } = context
  const judged = midSentence(before, ownPaste) ? `${lastSentence(before)} ${text}` : text
  return style === 'formal' || isCompleteSentence(judged) ? text + mark : text
}

const WEEKDAYS = words('Monday Tuesday Wednesday Thursday Friday Saturday Sunday')
const PERIOD_AFTER_JAPANESE = pattern('gm')`(?<=${JAPANESE})\.(?:[ \t]*$|[ \t]+)`

/** What models get wrong now and then. */
export function afterModelRepairs(answer: string, spoken = ''): string {
  // Clauses are joined first: joinSplitClauses looks for periods and would miss one already turned
  // into a question mark. A period after Japanese stays if its sentence holds a Latin letter;
  // otherwise it becomes 。 and takes the blanks after it along.
  const text = markFinalQuestion(markInnerQuestions(joinSplitClauses(answer))).replace(
    PERIOD_AFTER_JAPANESE,
    (period, at: number, all: string) => (/[A-Za-z][^.!?。！？\n]*$/.test(all.slice(0, at)) ? period : '。'),
  )
  return restoreLeadingName(restoreWeekdays(text, spoken), spoken)
}

function markFinalQuestion(given: string): string {
  const text = given.replace(/(?<![ \t])[ \t]+$/, '')
  const open = !ANY_END.test(text) && !NUMBERED_LAST_LINE.test(text)
  const period = SINGLE_PERIOD.test(text) && !isNonSentencePeriod(text, text.length - 1)
  const bare = period ? text.slice(0, -1) : text
  const last = lastSentence(bare)
  // The original is returned unless a question mark is set, so even trailing blanks survive.
  return (open || period) && !hasJapanese(last) && !hasPlaceholder(last) && isWholeQuestion(last)
    ? `${bare}?`
    : given
}

/**
 * Restores a capital only for days that the spoken text capitalizes. The lookarounds keep
 * addresses and identifiers as they are: "monday.com" stays, "monday." changes.
 */
function restoreWeekdays(text: string, spoken: string): string {
  return WEEKDAYS.filter(day => pattern()`(?<!\p{L})${day}(?!\p{L})`.test(spoken)).reduce(
    (result, day) =>
      result.replace(pattern('g')`(?<![\p{L}\p{N}@./_-])${day.toLowerCase()}(?![@/_-]|\.?[\p{L}\p{N}])`, day),
    text,
  )
}

/** "Will said…" is about a person. */
function restoreLeadingName(text: string, spoken: string): string {
  const subjectOf = (sentence: string) =>
    /^([A-Z][a-z]+)\s+(?:is|was|has|had|said|says|told)\b/.exec(sentence)?.[1]
  // The answer must start with the same name and one of these verbs once its first letter is
  // raised; otherwise it is left alone.
  const name = subjectOf(spoken.trim())
  return name && NAME_WORDS.has(name.toLowerCase()) && subjectOf(upperFirst(text)) === name
    ? upperFirst(text)
    : text
}
