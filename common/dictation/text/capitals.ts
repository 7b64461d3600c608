/*
 * Raises the first letter of sentences and the lone English "i", and collapses small words said
 * twice. Before a letter is raised, keepsLowerCase looks at the word it begins and at the caller's
 * terms, so words such as "npm" or "h264" stay as they are. Both exported functions are plain
 * string to string and keep no state between calls.
 */
import { hasJapanese } from './japanese.ts'
import { isNonSentencePeriod } from './sentences.ts'
import { wordKey, wordSet } from './word-lists.ts'

const LOWER_CASE_WORDS = wordSet('npm npx pnpm kubectl macos ios ipados watchos visionos')
/** Doubling these is a stumble; "very very" and "that that" are meant. */
const COLLAPSIBLE_WORDS =
  wordSet(`the a an i and of we they with for but or this our your their from as if would
  could should i'm it's we're you're they're`)

function keepsLowerCase(rest: string, terms: readonly string[]): boolean {
  // Takes the first word up to an apostrophe or full stop: "node.js runs" gives "node".
  const head = /^[\w'’.+#-]*[A-Za-z\d]/.exec(rest)?.[0].split(/[.'’]/)[0]
  if (!head) return false
  return (
    /^[a-z]+[A-Z]|\d/.test(head) ||
    LOWER_CASE_WORDS.has(head) ||
    terms.some(
      term => term === head || (/^\p{Ll}/u.test(term) && term.toLowerCase() === head.toLowerCase()),
    ) ||
    hasJapanese(rest.charAt(head.length))
  )
}

const SENTENCE_START = /(^|[.!?]\s+)([a-z])/g
const TEXT_START = /(^)([a-z])/
/** But not the "i" of "i.e.". */
const ENGLISH_I = /(?<![\p{L}\p{N}'’\uE000\uE001])i(?=['’\s,!?]|\.(?!\p{L})|$)/gu

/** Only English abbreviations are known here: in another language, "usw. und" goes on with its sentence. */
export function capitalizeSentences(text: string, terms: readonly string[], english: boolean): string {
  const start = english ? SENTENCE_START : TEXT_START
  const result = text.replace(start, (match, lead: string, letter: string, at: number) => {
    // A dot behind another dot is an ellipsis, so in "wait... what" the "w" stays small.
    const continues = lead.startsWith('.') && (text[at - 1] === '.' || isNonSentencePeriod(text, at))
    return continues || keepsLowerCase(text.slice(at + lead.length), terms)
      ? match
      : lead + letter.toUpperCase()
  })
  return english ? result.replace(ENGLISH_I, 'I') : result
}

const REPEATED = /(?<![\p{L}\p{N}'’])([a-z]+(?:['’][a-z]+)?)((?:[ \t]+\1(?![\p{L}\p{N}'’]))+)/giu

export function collapseRepeatedWords(text: string): string {
  // A capital in the repeats blocks the collapse, so "the The" stays; "I" is exempt because it is
  // capital anyway.
  return text.replace(REPEATED, (match, word: string, repeats: string) =>
    COLLAPSIBLE_WORDS.has(wordKey(word)) && !/\s(?!I\b)[A-Z]/.test(repeats) ? word : match,
  )
}
