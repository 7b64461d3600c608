/*
 * Hands updatePassages its own earlier result and checks which objects come back unchanged, and
 * how an edited line splits a paragraph. The helper `keys` writes each passage as a list of
 * paragraph keys, with a "+" before one that continues.
 */
import { expect, test } from 'vitest'
import type { Utterance } from '../../common/meeting.ts'
import { updatePassages } from './passages.ts'

/**
 * The id doubles as text because lines with blank text are dropped before grouping.
 */
const line = (id: string, start: number, speaker_id = 0): Utterance => ({
  id,
  speaker_id,
  channel: 0,
  text: id,
  start,
  end: start + 1,
  language: 'en',
  confidence: 1,
  is_final: true,
  words: [],
})
const keys = (passages: ReturnType<typeof updatePassages>) =>
  passages.map(({ paragraphs }) => paragraphs.map(({ key, continues }) => (continues ? `+${key}` : key)))

test('a new line makes anew only the paragraph that it belongs to', () => {
  // A passage spans 30 seconds: starts 0 and 5 give key 0, while 130 and 140 both give key 4.
  const lines = [line('a', 0), line('b', 5, 1), line('c', 130), line('d', 140, 1)]
  const before = updatePassages([], lines, null)
  expect(keys(before)).toEqual([
    ['a', 'b'],
    ['c', 'd'],
  ])
  // The new line starts half a second after "d" ends, with the same speaker, so it joins that
  // paragraph.
  const after = updatePassages(before, [...lines, line('e', 141.5, 1)], null)
  expect(after[0]).toBe(before[0])
  expect(after[1]?.paragraphs[0]).toBe(before[1]?.paragraphs[0])
  expect(after[1]?.paragraphs[1]?.lines.map(({ id }) => id)).toEqual(['d', 'e'])
})

test('a line that is corrected stays a paragraph of its own, whatever is said around it', () => {
  const lines = [line('a', 0), line('b', 1), line('c', 2)]
  const editing = updatePassages([], lines, 'b')
  expect(keys(editing)).toEqual([['a', '+b', '+c']])
  // Another speaker now parts "a" from "b", so "b" opens its own group and loses its "+"; "c"
  // still follows the edited line.
  const interrupted = [lines[0]!, line('x', 0.5, 1), ...lines.slice(1)]
  expect(keys(updatePassages(editing, interrupted, 'b'))).toEqual([['a', 'x', 'b', '+c']])
})
