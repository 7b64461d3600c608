// Takes back what the speaker took back.
import { anyOf, lastWord, pattern, wordKey, wordSet } from './word-lists.ts'

const MAX_CORRECTIONS = 8
const MAX_RESTARTS = 12

const HARD = ['scratch that', 'scratch this', 'scratch all that', 'scratch all of that', 'strike that']
const WAIT = ['no,? wait', 'wait,? no']
/** These are also said to others, so they count only where the speaker begins anew. */
const SOFT = ['(?:forget|cancel|delete) that', 'forget it']
/**
 * The soft phrases have no named group: a match with hard, wait and mind all undefined is one of
 * them.
 */
const PHRASE = pattern(
  'gi',
)`(?<![\p{L}\p{N}'’])(?:(?<hard>(?:(?:no|wait|actually|sorry),? )?${anyOf(HARD)})|(?<wait>${anyOf(WAIT)})|(?<mind>never ?mind)|${anyOf(SOFT)})(?![\p{L}\p{N}'’])`
/**
 * Tested on one character at most, so ^ holds only where nothing stands before the phrase.
 */
const SET_OFF_BEFORE = /(?:^|[.,!?;:。、！？\n])$/
const SET_OFF_AFTER = /^\s*(?:$|[.,!;:。、！])/

const DETERMINERS = wordSet(
  'a an the my your our their its his her this that these those no any every each some another one',
)
/** A relative clause or a new sentence begins with one, a replacement rarely. */
const CLAUSE_WORDS =
  wordSet(`i we they he she it you there who which what is are was were be has have had do does did can could
  will would shall should may might must`)
const PREPOSITIONS = wordSet('to of for with from at in on by into about after before during since until')
const CONJUNCTIONS = wordSet('and or but because if')
/** After one of these, "strike that" or "scratch that" belongs to the sentence. */
const LEADS_ON = new Set([
  ...[...DETERMINERS, ...CLAUSE_WORDS, ...PREPOSITIONS, ...CONJUNCTIONS],
  ...wordSet('please just then need not never cannot always often lets'),
])
/** No sentence ends with one of these: it was broken off. */
const BROKEN_OFF = wordSet('a an the my your our their its to of and or but because if')
const RESET =
  /^(?:(?:and |just )?(?:delete|remove|scratch|erase) (?:everything|all (?:of )?(?:that|it|this))|start (?:over|again)|from the (?:top|start|beginning))\b/i
/**
 * The blank required behind the mark keeps "long-term" from counting as a restart.
 */
const RESTART_MARK = /(?:(?<=[\p{L}\p{N}'’])[–—―]+|(?<=\p{L})-)(?=[ \t]+\S)/gu
const SENTENCE_ENDS = [...'.!?。！？\n']

/** Only the first words after a phrase matter. */
const FEW_WORDS = 200

interface Word {
  key: string
  at: number
}

// a dictionary term or an address is one word, and is taken back whole
const WORD = /\uE000\d+\uE001|[\p{L}\p{N}][\p{L}\p{N}'’-]*/gu

/**
 * Positions count from the start of the whole text, not from `from`, so callers can slice the text
 * with them directly.
 */
function wordsOf(text: string, from = 0): Word[] {
  return [...text.slice(from).matchAll(WORD)].map(match => ({
    key: wordKey(match[0]),
    at: from + match.index,
  }))
}

/**
 * A mark that isn't there gives -1, so text without any sentence end starts at 0.
 */
const sentenceStart = (text: string) => Math.max(...SENTENCE_ENDS.map(end => text.lastIndexOf(end))) + 1
const endsSentence = (text: string) => SENTENCE_ENDS.includes(text.slice(-1))
const withoutLeadingMarks = (text: string) => text.replace(/^[\s.,;:!?]+/, '')
/**
 * Full stops stay, because endsSentence is asked about the result. The lookbehind lets a match
 * start only at the head of a run of marks.
 */
const withoutTrailingMarks = (text: string) => text.replace(/(?<![\s,;:])[\s,;:]+$/, '')
const capitalize = (text: string) =>
  text.replace(/\p{Ll}(?<=^\s*["'“(]?\p{Ll})/u, letter => letter.toUpperCase())

/** The new beginning gets the case that the old one had. */
function beginLike(original: string, text: string): string {
  if (!/^\P{L}*\p{Ll}/u.test(original)) return capitalize(text)
  // "I" and a word that begins with two capitals, such as "USB", keep their case.
  return text.replace(/(?!I\b)\p{Lu}(?<=^\s*["'“(]?\p{Lu})(?!\p{Lu})/u, letter => letter.toLowerCase())
}

/**
 * Runs the pass on its own result until it returns undefined or the passes are used up. A later
 * correction is thus sought in text that the earlier one has already shortened.
 */
function repeat(text: string, passes: number, pass: (text: string) => string | undefined): string {
  const next = passes > 0 ? pass(text) : undefined
  return next === undefined ? text : repeat(next, passes - 1, pass)
}

export const applySpokenCorrections = (text: string): string => repeat(text, MAX_CORRECTIONS, correctOnce)
export const applyRestarts = (text: string): string => repeat(text, MAX_RESTARTS, restartOnce)

function correctOnce(text: string): string | undefined {
  for (const match of text.matchAll(PHRASE)) {
    const before = text.slice(0, match.index)
    const rest = text.slice(match.index + match[0].length)
    const { hard, wait, mind } = match.groups!
    const isSetOff = SET_OFF_BEFORE.test(before.trimEnd().slice(-1)) && SET_OFF_AFTER.test(rest)
    // A hard phrase counts unless the words before lead on to it, as in "please strike that". The
    // others need a mark or the edge of the text on both sides.
    if (hard ? leadsOn(before) : !isSetOff) continue

    const after = withoutLeadingMarks(rest)
    const fresh = RESET.test(after) ? after.replace(RESET, '') : undefined
    // A reset drops all that was said before. "Buy eggs, no wait, start over. Buy milk." leaves
    // "Buy milk."; after a wait phrase the reset itself must be followed by a mark and more text.
    if (fresh !== undefined && (hard || (wait && /^\s*[.,!;:]\s*\S/.test(fresh))))
      return capitalize(withoutLeadingMarks(fresh))

    const said = withoutTrailingMarks(before)
    // A plain command has a mark or the end behind it. It takes something back even where no word
    // is repeated.
    const isPlain = Boolean(hard && (isSetOff || (said && SET_OFF_AFTER.test(rest))))
    const from =
      !said || endsSentence(said) || !after
        ? finishedTakenBackFrom(said, after, isPlain || Boolean(mind && endsSentence(said) && !after))
        : takenBackFrom(said, after, { isPlain, mayReplace: Boolean(hard || wait), isSetOff })
    // This phrase may have been meant literally, so the next one in the text gets its turn.
    if (from === undefined) continue
    const kept = withoutTrailingMarks(before.slice(0, from))
    // Nothing is left in front, so the new words open the text: "Meet at 5. Scratch that, call
    // Bob" becomes "Call Bob".
    if (!kept) return beginLike(text, after)
    return after ? `${kept} ${endsSentence(kept) ? capitalize(after) : after}` : kept
  }
}

/** "it's" is one, like "it". */
const isClauseWord = (word: Word) => CLAUSE_WORDS.has(word.key.replace(/'.*/, ''))

/**
 * "it" is let through because a sentence may well end with it. An opening quote or bracket right
 * before the phrase shows that it is being quoted.
 */
function leadsOn(before: string): boolean {
  const word = lastWord(before.trimEnd())
  return (word !== 'it' && LEADS_ON.has(word)) || word.includes("'") || /^["“(]/.test(before.slice(-1))
}

/** The same word again shows a restart; a small word only together with the next one. */
const restartsAt = (said: Word[], index: number, meant: Word[]) =>
  said[index]?.key === meant[0]?.key &&
  (!(DETERMINERS.has(meant[0]!.key) || isClauseWord(meant[0]!)) ||
    (meant.length > 1 && said[index + 1]?.key === meant[1]?.key))

/** Undefined when the speaker may not have meant a correction. */
function finishedTakenBackFrom(before: string, after: string, isPlain: boolean): number | undefined {
  // The closing marks go first, or the last sentence would seem to begin behind its own full stop.
  // For "One. Two." the start is 4, not 9.
  const start = sentenceStart(before.replace(/(?<![.!?。！？])[.!?。！？]+$/, ''))
  const [said, meant] = [wordsOf(before, start), wordsOf(after.slice(0, FEW_WORDS))]
  return isPlain || (said.length > 0 && meant.length > 0 && restartsAt(said, 0, meant)) ? start : undefined
}

function takenBackFrom(
  before: string,
  after: string,
  { isPlain, mayReplace, isSetOff }: { isPlain: boolean; mayReplace: boolean; isSetOff: boolean },
): number | undefined {
  // Three ways are tried in order: back to a word that is said again, then the last few words,
  // then the whole unfinished sentence for a plain command.
  const start = sentenceStart(before)
  const said = wordsOf(before, start)
  const meant = wordsOf(after.slice(0, FEW_WORDS))
  const first = meant[0]
  if (!first) return isPlain ? start : undefined
  const restart = said.findLast((word, index) =>
    isPlain ? word.key === first.key : restartsAt(said, index, meant),
  )
  // In "send it to Bob, scratch that, to Ann" the word "to" returns, so the cut is at 8 and "send
  // it to Ann" remains.
  if (restart) return restart.at
  const replaces = isPlain || (mayReplace && (isSetOff || !endsInNounPhrase(said)))
  // Up to three new words replace as many old ones, if more than that was said. "we meet at 5, no
  // wait, 6" has one new word, so only "5" goes.
  if (replaces && !isClauseWord(first) && meant.length <= 3 && said.length > meant.length) {
    const last = said.slice(-meant.length)
    // "is 50" is replaced by "60 dollars" only in its second word
    const kept = last.slice(0, -1).findLastIndex(word => isClauseWord(word) || PREPOSITIONS.has(word.key))
    // Without such a word findLastIndex gives -1, and all of the last words are replaced.
    return last[kept + 1]!.at
  }
  return isPlain ? start : undefined
}

/** As in "the long strike that …". */
function endsInNounPhrase(said: Word[]): boolean {
  // After "the long" the phrase's first word may be the noun that is still due. In "the plan for
  // Bob" the preposition shows that the noun has already come.
  const determiner = said.findLastIndex(word => DETERMINERS.has(word.key))
  return (
    determiner >= 0 && !said.slice(determiner).some(word => PREPOSITIONS.has(word.key) || isClauseWord(word))
  )
}

function restartOnce(text: string): string | undefined {
  for (const mark of text.matchAll(RESTART_MARK)) {
    const before = text.slice(0, mark.index)
    const rest = text.slice(mark.index + mark[0].length)
    const said = wordsOf(before, sentenceStart(before))
    // Two words are enough, since restartWord compares no more.
    const again = wordsOf(rest.slice(0, FEW_WORDS)).slice(0, 2)
    if (said.length === 0 || again.length === 0) continue
    // "short- and long-term"
    if (mark[0] === '-' && /^[ \t]+(?:(?:and|or)\b|to[ \t]+\S+-\p{L})/iu.test(rest)) continue
    // A long dash is often just a pause, so it needs a broken-off word before it: "send it to the—
    // to the office" becomes "send it to the office".
    if (mark[0] !== '-' && !BROKEN_OFF.has(said.at(-1)!.key)) continue

    const restart = restartWord(said, again)
    if (restart) {
      const kept = text.slice(0, restart.at)
      const after = rest.replace(/^[\s,]+/, '')
      // What is kept here is only white space, such as a line break, and it stays in front.
      if (!kept.trim()) return kept + beginLike(text, after)
      return kept + (endsSentence(kept.trimEnd()) ? capitalize(after) : after)
    }
  }
}

function restartWord(said: Word[], [first, second]: Word[]): Word | undefined {
  // Among the last three words one repeated word is enough; further back the next word must be
  // repeated too. Math.max keeps the -1 of a missing word from passing when fewer than three words
  // were said.
  const index = said.findLastIndex(word => word.key === first?.key)
  if (index >= Math.max(0, said.length - 3)) return said[index]
  return second && said.findLast((word, at) => word.key === first?.key && said[at + 1]?.key === second.key)
}
