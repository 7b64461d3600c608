/*
 * Checks the frame that `joinMp3` puts before whole frames, and that other sizes get none.
 */
import { expect, test } from 'vitest'
import { joinMp3 } from './info-frame.ts'

test('the first frame counts the frames after it and the bytes of the file', () => {
  const file = joinMp3([new Uint8Array(576), new Uint8Array(1152)])
  // 1728 bytes are 3 frames; with the new one 2304, or 0x900, as written below.
  expect(file).toHaveLength(4 * 576)
  expect(Buffer.from(file.subarray(0, 29)).toString('latin1')).toBe(
    `\xff\xf3\xc8\xc4${'\0'.repeat(9)}Info\0\0\0\x03\0\0\0\x03\0\0\x09\0`,
  )
})

test.each([
  ['nothing', 0],
  ['a broken frame', 577],
])('%s gets no such frame', (_name, size) => {
  expect(joinMp3([new Uint8Array(size)])).toHaveLength(size)
})
