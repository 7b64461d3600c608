/*
 * Holds the text against JSON.stringify with two spaces, where an undefined item becomes null and
 * an undefined field is left out.
 */
import { expect, test } from 'vitest'
import { jsonText } from './json-text.ts'

test.each([
  [[]],
  [{}],
  [[1, undefined, { a: [] }]],
  [
    {
      'a "b"': 'x\ny',
      none: undefined,
      no: null,
      list: [{ words: [{ sp: true }, []] }, 'two\nlines'],
      last: { a: [1] },
    },
  ],
])('writes what JSON.stringify writes: %j', async value => {
  expect(await jsonText(value)).toBe(JSON.stringify(value, null, 2))
})
