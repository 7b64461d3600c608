/*
 * Checks the rules that decide whether a share link can be shown, what the user still has to
 * choose and what is sent on publishing. The current time is passed in as a number, so the
 * expected dates are fixed.
 */
import { expect, test } from 'vitest'
import { accessOptions, knownLink, missingChoice, UNCHANGED, withLangParam } from './share-rules.ts'

const pulled = { share_id: 's', url: 'https://x/m/s' }
const prepared = { ...pulled, share_key: 'k' }
const locked = { ...prepared, password_protected: true, expires_at: '2099', audio_url: 'a' }

test('copying again changes neither password nor expiry until the user does', () => {
  expect([missingChoice(locked, UNCHANGED, 0), accessOptions(locked, UNCHANGED, 0)]).toEqual([null, {}])
  const opened = { ...UNCHANGED, protect: false, expiry: '1w' } as const
  expect(accessOptions(locked, opened, 0)).toEqual({ password: '', expiresAt: '1970-01-08T00:00:00.000Z' })
  // Neither link is known: the first share still has the password that the choices drop, and the
  // second has no share_key.
  expect([knownLink(locked, opened, 0), knownLink(pulled, UNCHANGED, 0)]).toEqual([null, null])
  expect(missingChoice(prepared, { ...UNCHANGED, protect: true }, 0)).toBe('review.sharePasswordEmpty')
})

test('a link that has expired is neither shown nor copied until the user chooses a new end', () => {
  // A date without a time is read as UTC, so now is exactly one day after the expiry.
  const [expired, now] = [{ ...prepared, expires_at: '2026-01-01T00:00:00.000Z' }, Date.parse('2026-01-02')]
  expect([missingChoice(expired, UNCHANGED, now), knownLink(expired, UNCHANGED, now)]).toEqual([
    'review.shareExpired',
    null,
  ])
  const renewed = { ...UNCHANGED, expiry: 'never' } as const
  expect([missingChoice(expired, renewed, now), knownLink(expired, renewed, now)]).toEqual([
    null,
    expired.url,
  ])
})

// In the first address the question mark follows the #, so it belongs to the fragment. In the
// second, LANG is replaced despite its capitals and the empty parameter disappears.
test.each([
  ['https://x/m/s#k=a?lang=en', 'https://x/m/s?lang=ja#k=a?lang=en'],
  ['https://x/m/s?LANG=en&&a=1', 'https://x/m/s?a=1&lang=ja'],
])('%s gets the language without touching its key', (url, expected) => {
  expect(withLangParam(url, 'ja')).toBe(expected)
})
