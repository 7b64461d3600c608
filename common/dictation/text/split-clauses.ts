/*
 * Removes periods that cut a sentence in two. joinSplitClauses finds a period between two words
 * and takes the sentence before it and the clause after it; belongTogether then decides by the
 * last word of the one and the first two of the other. Whatever fits no listed pattern keeps its
 * period.
 */
import { isNonSentencePeriod } from './sentences.ts'
import { lastWord, wordKey, wordSet } from './word-lists.ts'

const THINKING_VERBS =
  wordSet(`think thought believe believed guess guessed know knew hope hoped feel felt said say
  says mean meant sure wish wished realize realized realise realised notice noticed decided suggest suggested
  figured assume assumed bet heard reckon suppose promise promised remember understand understood afraid worried
  glad`)
const TOLD_SOMEONE = /\btold\s+(?:me|us|him|her|them|you)$/i
const THAT_SUBJECTS =
  wordSet(`i i'm we you they he she it there the a an my your our their his her its this these
  those some every everyone someone nobody no`)
const WONDER_VERBS = wordSet('wonder wondering wondered')
const INTENTION_VERBS = wordSet('want wanted need needed plan planned try tried going hope hoped')
/**
 * After "to" these open a phrase rather than an action: "To be honest", "To my surprise".
 */
const NOT_A_VERB = wordSet(
  'be my your his her our their the a an no this that me us him them you everyone whom',
)
const COMPARATIVES = wordSet(
  'more less rather better worse bigger smaller faster slower easier harder cheaper later earlier',
)

const wordCount = (text: string) => text.trim().split(/\s+/).length

/** Joins what recognition cut too early: "I think. That we should go." */
export function joinSplitClauses(text: string): string {
  return text.replace(/(?<=[\p{L}\p{N}'’])\.[ \t]+(\p{L})/gu, (match, letter: string, at: number) => {
    // Reads the original text, not the result so far, and at most 200 characters of it, so long
    // texts stay cheap.
    const previous = text
      .slice(Math.max(0, at - 200), at)
      .split(/[.!?。！？]\s|\n/)
      .at(-1)!
      .trim()
    const next = text.slice(at + match.length - letter.length)
    const [, clause = '', end] = /^([^.!?]*)([.!?]?)/.exec(next) ?? []
    if (end === '?' || wordCount(clause) < 3 || !belongTogether(previous, clause)) return match
    if (isNonSentencePeriod(text, at)) return match
    // "That" becomes "that", but a word in capitals stays.
    return ` ${/^\p{Lu}\p{Ll}/u.test(next) ? letter.toLowerCase() : letter}`
  })
}

function belongTogether(previous: string, clause: string): boolean {
  if (wordCount(previous) > 5) return false
  const verb = lastWord(previous)
  const [first, second = ''] = wordKey(clause).split(/\s+/)
  // Cuts at the first character that is no letter: "we're" is looked up as "we".
  const head = second.replace(/[^\p{L}].*/u, '')
  if (first === 'that')
    return (THINKING_VERBS.has(verb) || TOLD_SOMEONE.test(previous)) && THAT_SUBJECTS.has(head)
  // "If it rains, we stay" is whole by itself. Clauses with "that" were decided above and may hold
  // commas.
  if (clause.includes(',')) return false
  if (first === 'if' || first === 'whether') return WONDER_VERBS.has(verb)
  if (first === 'to')
    return wordCount(previous) <= 3 && INTENTION_VERBS.has(verb) && head !== '' && !NOT_A_VERB.has(head)
  return first === 'than' && COMPARATIVES.has(verb)
}
