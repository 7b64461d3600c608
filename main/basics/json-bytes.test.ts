import { expect, test } from 'vitest'
import { compactJsonSlices, jsonBytes } from './json-bytes.ts'

test.each([
  [[]],
  [{}],
  [{ empty: [], holes: [undefined, 1] }],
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
  expect(Buffer.concat(await compactJsonSlices(value)).toString()).toBe(JSON.stringify(value))
})
