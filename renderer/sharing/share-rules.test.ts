import { expect, test } from 'vitest'
import { accessOptions, knownLink, passwordProblem, UNCHANGED, withLangParam } from './share-rules.ts'

const pulled = { share_id: 's', url: 'https://x/m/s' }
const prepared = { ...pulled, share_key: 'k' }
const locked = { ...prepared, password_protected: true, expires_at: '2099', audio_url: 'a' }

test('copying again changes neither password nor expiry until the user does', () => {
  expect([passwordProblem(locked, UNCHANGED), accessOptions(locked, UNCHANGED, 0)]).toEqual([null, {}])
  const opened = { ...UNCHANGED, protect: false, expiry: '1w' } as const
  expect(accessOptions(locked, opened, 0)).toEqual({ password: '', expiresAt: '1970-01-08T00:00:00.000Z' })
  expect([knownLink(locked, opened), knownLink(pulled, UNCHANGED)]).toEqual([null, null])
  expect(passwordProblem(prepared, { ...UNCHANGED, protect: true })).toBe('review.sharePasswordEmpty')
})

test.each([
  ['https://x/m/s#k=a?lang=en', 'https://x/m/s?lang=ja#k=a?lang=en'],
  ['https://x/m/s?LANG=en&&a=1', 'https://x/m/s?a=1&lang=ja'],
])('%s gets the language without touching its key', (url, expected) => {
  expect(withLangParam(url, 'ja')).toBe(expected)
})
