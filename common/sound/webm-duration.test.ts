/*
 * Mends the start of a WebM recording and measures its length, using header bytes from a real
 * recording and clusters built by hand. The mended start is joined to the untouched rest before
 * anything is read from it. Bytes that can't be mended or measured have to give null.
 */
import { expect, test } from 'vitest'
import { webmLengthMs, webmStartWithDuration } from './webm-duration.ts'

/** The first bytes of a recording that Chromium made, up to the sound itself. */
const recording = Buffer.from(
  '1a45dfa39f4286810142f7810142f2810442f381084282847765626d42878104428581021853806701ffffffffffffff' +
    '1549a966992ad7b1830f42404d80864368726f6d655741864368726f6d651654ae6bbfaebdd7810173c5878b3091824cdd2c' +
    '8381028686415f4f50555363a2934f707573486561640101000080bb0000000000e18db58447' +
    '3b80009f8101626481201f43b67501ffffffffffffffe78100',
  'hex',
)

test('a recording learns its length, once', () => {
  const mended = webmStartWithDuration(recording, 90_500)
  const whole = Buffer.concat([mended?.start ?? recording, recording.subarray(mended?.replaces)])
  // The size field of Info grows from one byte to eight, hence 7; the Duration element adds 11.
  expect(whole).toHaveLength(recording.length + 7 + 11)
  const at = whole.indexOf(Buffer.from('448988', 'hex'))
  expect(whole.readDoubleBE(at + 3)).toBe(90_500)
  expect(whole.subarray(at + 11)).toEqual(recording.subarray(mended?.replaces))
  expect(webmStartWithDuration(whole, 1)).toBeNull()
})

test('the last piece of sound tells how long a recording is, also after a crash', () => {
  const block = (ms: number) => Buffer.from([0xa3, 0x85, 0x81, ms >> 8, ms & 0xff, 0x80, 0x1f])
  // 0x2710 sets this cluster's time to 10,000 ms, to which its last block adds 300.
  const cluster = Buffer.from('1f43b67501ffffffffffffffe7822710', 'hex')
  const whole = Buffer.concat([recording, block(0), block(60), cluster, block(0), block(300)])
  expect(webmLengthMs(whole)).toBe(10_300)
  // Three bytes less tear the block at 300, so the one at 0 counts.
  expect(webmLengthMs(whole.subarray(0, -3))).toBe(10_000)
  expect(webmLengthMs(Buffer.from('fff3c8c41f00', 'hex'))).toBeNull()
})

// In the cut recording Info would end at byte 78, past the 60 that are there.
test.each([
  ['an MP3', Buffer.from('fff3c8c400000000', 'hex')],
  ['a recording cut off in its start', recording.subarray(0, 60)],
  ['nothing', Buffer.alloc(0)],
])('%s stays as it is', (_name, bytes) => {
  expect(webmStartWithDuration(bytes, 1000)).toBeNull()
})
