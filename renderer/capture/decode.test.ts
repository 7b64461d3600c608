/*
 * Checks how containers are told apart by their first bytes, and which sizes may be decoded at
 * once.
 */
import { expect, test } from 'vitest'
import { fitsInMemory, sniffAudioContainer } from './decode.ts'

test.each([
  ['webm', [0x1a, 0x45, 0xdf, 0xa3]],
  ['mp3', [0x49, 0x44, 0x33, 4]],
  ['mp3', [0xff, 0xf3]],
  ['other', [0xff, 0x1f]],
  ['other', []],
])('%s: %j', (container, bytes) => {
  expect(sniffAudioContainer(Uint8Array.from(bytes))).toBe(container)
})

test('a working day fits as MP3, and not as WebM', () => {
  const hours = (count: number) => count * 3600 * 16_000
  // 460,800,000 bytes are 28,800 s as MP3, exactly the limit, but 57,600 s as WebM.
  expect([fitsInMemory('mp3', hours(8)).fits, fitsInMemory('webm', hours(8)).fits]).toEqual([true, false])
  expect(fitsInMemory('mp3', hours(9))).toEqual({ fits: false, minutes: 540 })
})
