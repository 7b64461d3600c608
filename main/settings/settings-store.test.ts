import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { SettingsStore } from './settings-store.ts'

const sealer = {
  isAvailable: async () => true,
  seal: async (text: string) => Buffer.from(text).toString('hex'),
  open: async (sealed: string) => Buffer.from(sealed, 'hex').toString(),
}

test('service keys are sealed on disk and never among the settings that pages read', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  const file = join(folder, 'pellwyn-settings.json')
  writeFileSync(file, JSON.stringify({ sonioxApiKey: 'speech-secret', theme: 'light' }))
  const settings = await SettingsStore.open(folder, folder, sealer)
  await settings.write('llmApiKey', 'model-secret')
  expect(JSON.stringify(settings.getAll())).not.toMatch(/secret|[lt]{2}m?ApiKey/)
  expect(settings.getAll().theme).toBe('light')
  expect(readFileSync(file, 'utf8')).not.toContain('model-secret')

  const later = await SettingsStore.open(folder, folder, sealer)
  expect([await later.getApiKey('llmApiKey'), await later.getApiKey('sttApiKey')]).toEqual([
    'model-secret',
    'speech-secret',
  ])
})
