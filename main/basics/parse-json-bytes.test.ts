/*
 * Checks that parsing in slices gives what one JSON.parse gives, and that the slicing really takes
 * place.
 */
import { expect, test, vi } from 'vitest'
import { parseJsonBytes } from './parse-json-bytes.ts'

/**
 * The text imitates the marks that end a record and a list, but JSON escapes its line breaks, so
 * no slice may end there.
 */
const lines = Array.from({ length: 3000 }, (_, i) => ({ text: `二行 ${i}\n    },\n  ]`, words: [{ at: i }] }))
const transcript = { speakers: [{ id: 0 }], utterances: lines, last: 'x' }
const indented = (value: unknown) => JSON.stringify(value, null, 2)

test.each([
  ['a transcript', indented(transcript)],
  ['two long lists', indented({ lines, again: lines })],
  ['a list alone', indented(lines)],
  ['another layout', JSON.stringify([transcript, transcript])],
  ['a list further down, laid out alike', `{"inner": ${indented(transcript)}}`],
])('%s reads as JSON.parse reads it', async (_, text) => {
  expect(JSON.stringify(await parseJsonBytes(Buffer.from(text)))).toBe(JSON.stringify(JSON.parse(text)))
})

test('a transcript is never parsed at once, and a damaged one is refused', async () => {
  const text = indented(transcript)
  const parse = vi.spyOn(JSON, 'parse')
  await parseJsonBytes(Buffer.from(text))
  // Slices end at the first record boundary after 64 KiB, which is under a quarter of this text.
  expect(Math.max(...parse.mock.calls.map(([piece]) => piece.length))).toBeLessThan(text.length / 4)
  parse.mockRestore()
  // Either damage makes the sliced attempt give up; the SyntaxError comes from parsing the whole
  // text afterwards.
  for (const damaged of [text.slice(0, -9), text.replace('"at": 1500', '"at" 1500')]) {
    await expect(parseJsonBytes(Buffer.from(damaged))).rejects.toThrow(SyntaxError)
  }
})
