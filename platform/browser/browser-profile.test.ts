/*
 * Runs turnOffOffers on a throwaway profile whose Preferences are valid, cut short or absent, then
 * reads the folder again to see what was deleted, kept and merged.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { turnOffOffers } from './browser-profile.ts'

test.each([
  '{"autofill": {"last_version_deduped": 156}, "intl": {"accept_languages": "ja"}}',
  '{"damaged',
  '',
])('a profile of earlier starts (%s) forgets the passwords that it kept, and nothing else', stored => {
  const profile = mkdtempSync(join(tmpdir(), 'tavrine-profile-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  const file = (name: string) => join(profile, 'Default', name)
  mkdirSync(join(profile, 'Default'))
  for (const name of ['Login Data', 'Cookies']) writeFileSync(file(name), 'kept')
  // The empty case writes no file, so it covers a profile without Preferences.
  if (stored) writeFileSync(file('Preferences'), stored)

  turnOffOffers(profile)
  expect([existsSync(file('Login Data')), existsSync(file('Cookies'))]).toEqual([false, true])
  const preferences = JSON.parse(readFileSync(file('Preferences'), 'utf8'))
  expect(preferences).toMatchObject({ credentials_enable_service: false, autofill: { enabled: false } })
  // Only the first case has settings to keep: last_version_deduped 156 must survive beside the
  // added enabled false, so nested records have to be merged, not replaced.
  if (stored.endsWith('}')) expect(preferences).toMatchObject(JSON.parse(stored))
})
