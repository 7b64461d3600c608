/*
 * Scripts become timed words, which writeSentences gets as final with no word before them; only
 * the joined text is compared.
 */
import { expect, test } from 'vitest'
import { type VoicedWord, writeSentences } from './sentences.ts'

/** "we want to (400) talk" is a pause of 400 ms after "to"; "2:" lets the second speaker go on. */
function heard(script: string): VoicedWord[] {
  const words: VoicedWord[] = []
  let clock = 0
  let speaker = 0
  for (const part of script.split(' ')) {
    const pauseMs = Number(/^\((\d+)\)$/.exec(part)?.[1] ?? 0)
    // The pause is stored on the word already pushed, so a script can't begin with one.
    if (pauseMs) words.at(-1)!.pauseMs = pauseMs
    else if (part.endsWith(':')) speaker = Number.parseInt(part, 10) - 1
    else words.push({ text: part, startMs: clock, endMs: clock + 300, confidence: 1, pauseMs: 0, speaker })
    // A speaker mark takes 300 ms too, under the 1500 that begin a sentence, so "No" owes its
    // capital to the new speaker.
    clock += pauseMs || 300
  }
  return words
}

test.each([
  ['we met (400) it was good (400)', 'We met. It was good.'],
  ['i like (100) monday', 'I like Monday'],
  ['we want to (400) talk (400)', 'We want to talk.'],
  ['we want to (3000) who is there (400)', 'We want to Who is there.'],
  ['is it the 2: no (400)', 'Is it the No.'],
])('"%s" is written as "%s"', (script, written) => {
  const tokens = writeSentences(heard(script), undefined, true)
  // Every token brings its own leading space, the first one too.
  expect(tokens.map(({ text }) => text).join('')).toBe(` ${written}`)
})
