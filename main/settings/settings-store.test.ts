/*
 * Runs the settings store on real files in temporary folders. A store opened again on the same
 * folder shows what has reached the disk, and an empty file named after an account is enough to
 * make that account count as present.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { SettingsStore } from './settings-store.ts'

/**
 * Hex stands in for encryption: it can be reversed, yet the plain key no longer appears in the
 * file.
 */
const sealer = {
  isAvailable: async () => true,
  seal: async (text: string) => Buffer.from(text).toString('hex'),
  open: async (sealed: string) => Buffer.from(sealed, 'hex').toString(),
}

test('service keys are sealed on disk and never among the settings that pages read', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  const file = join(folder, 'pellwyn-settings.json')
  // A key under its older name and unsealed, which has to be found as sttApiKey later.
  writeFileSync(file, JSON.stringify({ sonioxApiKey: 'speech-secret', theme: 'light' }))
  const settings = await SettingsStore.open(folder, folder, sealer)
  await settings.write('llmApiKey', 'model-secret')
  // The last part of the pattern matches both slot names, llmApiKey and sttApiKey.
  expect(JSON.stringify(settings.getAll())).not.toMatch(/secret|[lt]{2}m?ApiKey/)
  expect(settings.getAll().theme).toBe('light')
  expect(readFileSync(file, 'utf8')).not.toContain('model-secret')

  const later = await SettingsStore.open(folder, folder, sealer)
  expect([await later.getApiKey('llmApiKey'), await later.getApiKey('sttApiKey')]).toEqual([
    'model-secret',
    'speech-secret',
  ])
})

// A single account gets the folders when the store opens; with several or none, they wait for the
// first that followAccount names.
test.each([
  ['the only account', ['ann']],
  ['the first of several accounts to sign in', ['ann', 'ben']],
  ['the first account that there is', []],
])('a folder stays with the account that chose it, and one from older builds with %s', async (_, ids) => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  const shared = { theme: 'light', obsidianVaultPath: '/vault', defaultSavePath: '/meetings' }
  writeFileSync(join(folder, 'pellwyn-settings.json'), JSON.stringify(shared))
  for (const id of ids) writeFileSync(join(folder, `memory-${id}.sqlite`), '')
  const seenBy = async (userId: string) => {
    const settings = await SettingsStore.open(folder, '/default', sealer)
    settings.followAccount(userId)
    const { theme, obsidianVaultPath, defaultSavePath } = settings.getAll()
    return { settings, seen: [theme, obsidianVaultPath, defaultSavePath] }
  }
  const { settings, seen } = await seenBy('ann')
  expect(seen).toEqual(['light', '/vault', '/meetings'])
  // This goes to ann's own file, so ben still sees the defaults below while ann finds her new
  // folder.
  await settings.set('obsidianVaultPath', '/other')
  expect((await seenBy('ben')).seen).toEqual(['light', '', '/default'])
  expect((await seenBy('ann')).seen).toEqual(['light', '/other', '/meetings'])
  // The store still follows ann; the second argument reads ben's folders without switching.
  expect(settings.get('defaultSavePath', 'ben')).toBe('/default')
})

test("an older build's folders go to none that came later, nor to another than who chose them again", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  const shared = { obsidianVaultPath: '/vault', defaultSavePath: '/meetings' }
  writeFileSync(join(folder, 'pellwyn-settings.json'), JSON.stringify(shared))
  // Ann has chosen the same vault again, so it is hers and is no longer up for being taken over.
  writeFileSync(join(folder, 'account-settings-ann.json'), '{"obsidianVaultPath":"/vault"}')
  const seenBy = async (userId: string) => {
    writeFileSync(join(folder, `memory-${userId}.sqlite`), '')
    const settings = await SettingsStore.open(folder, '/default', sealer)
    settings.followAccount(userId)
    // Saves the computer's file without the folders just taken over, so the next store doesn't
    // find them there.
    await settings.set('theme', 'light')
    return [settings.get('obsidianVaultPath'), settings.get('defaultSavePath')]
  }
  for (const id of ['ann', 'ben']) writeFileSync(join(folder, `memory-${id}.sqlite`), '')
  // This first opening records ann and ben as the accounts that shared the folders, before "new"
  // has a file.
  await SettingsStore.open(folder, '/default', sealer)
  const seen = []
  // "new" isn't on that list and gets nothing, ben comes next and takes the save folder, and ann
  // is left with her vault and the default.
  for (const id of ['new', 'ben', 'ann']) seen.push(await seenBy(id))
  expect(seen).toEqual([
    ['', '/default'],
    ['', '/meetings'],
    ['/vault', '/default'],
  ])
})
