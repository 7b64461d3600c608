/*
 * Checks that corrections made on lines stripped of their words give, once the stored words are
 * put back, the same lines as corrections made on the full ones.
 */
import { expect, test } from 'vitest'
import type { StoredLine } from '../meeting.ts'
import { withoutWords, withStoredWords } from './meeting-text.ts'
import { setLineSpeaker, setLineText } from './transcript-edit.ts'

const stored = ['Hello', 'there', 'all'].map((text, start): StoredLine => {
  const times = { start, end: start + 1 }
  const word = { word: text, punctuated_word: text, confidence: 1, speaker: 1, language: 'en', sp: true }
  return { speaker_id: 1, text, ...times, words: [{ ...word, ...times }] }
})

test('corrections made without the words come out as if they had been there', () => {
  const correct = (lines: StoredLine[]) => setLineSpeaker(setLineText(lines, 0, 'Hi'), 1, 2)
  expect(withStoredWords(correct(stored.map(withoutWords)), stored)).toEqual(correct(stored))
})
