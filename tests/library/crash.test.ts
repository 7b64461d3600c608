/*
 * Runs several libraries side by side, each in a profile of its own, and expects that no kill left
 * a problem behind.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { crashRun } from './crash-run.ts'

const LIBRARIES = 3
const KILLS = 4

// the long form runs with the speed figures
test('nothing is lost, damaged or there twice after kills at random moments', {
  timeout: 60_000,
}, async () => {
  for (const name of ['log', 'warn'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  const runs = Array.from({ length: LIBRARIES }, async () => {
    const profile = await mkdtemp(join(tmpdir(), 'tavrine-crash-'))
    expect(await crashRun(profile, KILLS), profile).toEqual([])
    // Reached only when nothing was found: a failed expectation throws before it, so the damaged
    // profile stays on disk for a look, with its path in the message.
    await rm(profile, { recursive: true })
  })
  await Promise.all(runs)
})
