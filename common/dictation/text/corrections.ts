// Takes back what the speaker took back.
import { anyOf, lastWord, pattern, wordKey, wordSet } from './word-lists.ts'

const MAX_CORRECTIONS = 8
const MAX_RESTARTS = 12

const HARD = ['scratch that', 'scratch this', 'scratch all that', 'scratch all of that', 'strike that']
const SOFT = [
  'never ?mind',
  'forget that',
  'forget it',
  'cancel that',
  'delete that',
  'no,? wait',
  'wait,? no',
]
const PHRASE = pattern('gi')`(?<![\p{L}\p{N}'’])(?:(${anyOf(HARD)})|${anyOf(SOFT)})(?![\p{L}\p{N}'’])`
/** After one of these, "delete that" is what the speaker wants written. */
const INSTRUCTION_WORDS = wordSet(
  "please you to can could would will should and just i'll we'll let's lets then must need",
)
const RESET =
  /^(?:(?:and |just )?(?:delete|remove|scratch|erase) (?:everything|all (?:of )?(?:that|it|this))|start (?:over|again)|from the (?:top|start|beginning))\b/i
const RESTART_MARK = /(?:(?<=[\p{L}\p{N}'’])[–—―]+|(?<=\p{L})-)(?=[ \t]+\S)/gu
const SENTENCE_ENDS = [...'.!?。！？\n']

interface Word {
  key: string
  at: number
}

// a dictionary term or an address is one word, and is taken back whole
const WORD = /\uE000\d+\uE001|[\p{L}\p{N}][\p{L}\p{N}'’-]*/gu

function wordsOf(text: string, from = 0): Word[] {
  return [...text.slice(from).matchAll(WORD)].map(match => ({
    key: wordKey(match[0]),
    at: from + match.index,
  }))
}

const sentenceStart = (text: string) => Math.max(...SENTENCE_ENDS.map(end => text.lastIndexOf(end))) + 1
const endsSentence = (text: string) => SENTENCE_ENDS.includes(text.slice(-1))
const withoutLeadingMarks = (text: string) => text.replace(/^[\s.,;:!?]+/, '')
const withoutTrailingMarks = (text: string) => text.replace(/(?<![\s,;:])[\s,;:]+$/, '')
const capitalize = (text: string) =>
  text.replace(/\p{Ll}(?<=^\s*["'“(]?\p{Ll})/u, letter => letter.toUpperCase())

/** The new beginning gets the case that the old one had. */
function beginLike(original: string, text: string): string {
  if (!/^\P{L}*\p{Ll}/u.test(original)) return capitalize(text)
  return text.replace(/(?!I\b)\p{Lu}(?<=^\s*["'“(]?\p{Lu})(?!\p{Lu})/u, letter => letter.toLowerCase())
}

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
    const standsAlone =
      /^\s*(?:$|[.,!?;:。、！？])/.test(rest) && !INSTRUCTION_WORDS.has(lastWord(before.trimEnd()))
    if (!match[1] && !standsAlone) continue

    const after = withoutLeadingMarks(rest)
    if (RESET.test(after)) return capitalize(withoutLeadingMarks(after.replace(RESET, '')))
    const kept = withoutTrailingMarks(before.slice(0, takenBackFrom(withoutTrailingMarks(before), after)))
    if (!kept) return beginLike(text, after)
    return after ? `${kept} ${endsSentence(kept) ? capitalize(after) : after}` : kept
  }
}

function takenBackFrom(before: string, after: string): number {
  if (endsSentence(before)) return sentenceStart(before.replace(/(?<![.!?。！？])[.!?。！？]+$/, ''))
  const start = sentenceStart(before)
  const said = wordsOf(before, start)
  const meant = wordsOf(after)
  if (meant.length === 0) return start
  const restart = said.findLast(word => word.key === meant[0]?.key)
  const sameLength = meant.length <= 3 && said.length > meant.length ? said.at(-meant.length) : undefined
  return (restart ?? sameLength)?.at ?? start
}

function restartOnce(text: string): string | undefined {
  for (const mark of text.matchAll(RESTART_MARK)) {
    const before = text.slice(0, mark.index)
    const rest = text.slice(mark.index + mark[0].length)
    const said = wordsOf(before, sentenceStart(before))
    const again = wordsOf(rest).slice(0, 2)
    if (said.length === 0 || again.length === 0) continue

    const restart = restartWord(said, again)
    if (restart) {
      const kept = text.slice(0, restart.at)
      const after = rest.replace(/^[\s,]+/, '')
      if (!kept.trim()) return kept + beginLike(text, after)
      return kept + (endsSentence(kept.trimEnd()) ? capitalize(after) : after)
    }
    if (mark[0] === '-') return `${before}...${rest}`
  }
}

function restartWord(said: Word[], again: Word[]): Word | undefined {
  for (const [offset, word] of again.entries()) {
    const index = said.findLastIndex(each => each.key === word.key)
    if (index >= Math.max(offset, said.length - 3)) return said[index - offset]
  }
  const [first, second] = again
  return (
    second && said.findLast((word, index) => word.key === first?.key && said[index + 1]?.key === second.key)
  )
}
