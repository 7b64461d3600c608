/*
 * Compares the bytes with the platform's own indented JSON, for empty values, undefined in lists
 * and fields, escapes and multi-byte text.
 */
import { expect, test } from 'vitest'
import { jsonBytes } from './json-bytes.ts'

test.each([
  [[]],
  [{}],
  [[1, undefined, { a: [] }]],
  [
    {
      'a "b"': 'x\ny',
      none: undefined,
      no: null,
      list: [{ words: [{ sp: true }, []] }, '二\n行'],
      last: { a: [1] },
    },
  ],
])('writes what JSON.stringify writes: %j', async value => {
  expect(Buffer.from(await jsonBytes(value)).toString()).toBe(JSON.stringify(value, null, 2))
})
