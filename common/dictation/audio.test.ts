/*
 * Checks the sample conversion and the cutting of frames.
 */
import { expect, test } from 'vitest'
import { FrameCutter, floatToInt16 } from './audio.ts'

test('samples are clamped and cut toward zero', () => {
  expect([...floatToInt16([-1, -0.5, 0.5, 2, -2, Number.NaN])]).toEqual([
    -32768, -16384, 16383, 32767, -32768, 0,
  ])
})

test('a frame spans blocks and carries the time of its last sample', () => {
  const cutter = new FrameCutter()
  // The 320th sample has index 63 in the third block: 16 - 64 / 16 = 12.
  const frames = [0, 8, 16].flatMap(now => cutter.push(new Float32Array(128).fill(0.5), now))
  expect(frames).toMatchObject([{ at: 12, rms: 0.5 }])
})
