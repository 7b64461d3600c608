/*
 * Pins the choice at its limits: 45 minutes with 48 MiB still encodes, and a 40 MiB recording
 * needs 39.2 MiB on disk.
 */
import { expect, test } from 'vitest'
import { planAudioSave } from './save-plan.ts'

const MIB = 2 ** 20

test.each([
  ['encode', 45, 48, 48],
  ['disk', 50, 40, 40],
  ['raw', 50, 40, 39],
  ['raw', 50, 40, null],
  ['disk', 10, 49, 49],
])('%s: %d minutes, %d MiB, of which %s on disk', (plan, minutes, size, onDisk) => {
  const diskBytes = onDisk === null ? null : onDisk * MIB
  expect(planAudioSave({ recordedMs: minutes * 60_000, blobBytes: size * MIB, diskBytes })).toBe(plan)
})
