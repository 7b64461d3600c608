/*
 * Checks that a store whose first read failed still merges a change into what the file holds at
 * the time of the write.
 */
import { mkdirSync, mkdtempSync, rmdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { DictationSettingsStore } from './dictation-settings-store.ts'

test('a change keeps the settings that could not be read at the start', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
  const file = join(folder, 'tavrine-dictation.json')
  // A folder at the file's path makes the first read fail, so the store opens on defaults.
  mkdirSync(file)
  const store = await DictationSettingsStore.open(folder)
  rmdirSync(file)
  writeFileSync(file, JSON.stringify({ settings: { launchAtLogin: true } }))
  await store.change({ onboarded: true })
  expect(store.settings).toMatchObject({ launchAtLogin: true, onboarded: true })
})
