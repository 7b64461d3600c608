/*
 * Holds the sealing code to its stored format and to its refusals. Fixed texts pin the key
 * derivation and the wire format, and the web site's own implementation has to agree with this one
 * in both directions. The remaining tests damage sealed values, encodings, recovery codes and
 * memory records, and look at the message to learn which check refused them. Most seals share the
 * constant `KEY`, so a failure comes from the label, the text or the key that a test swaps.
 */
import { expect, test } from 'vitest'
import * as labels from '../../../common/key-labels.ts'
import * as web from '../../../local-services/accounts/pages/web-keys.ts'
import { base64UrlDecode, base64UrlEncode, crockfordDecode, utf8Encode } from './encodings.ts'
import {
  blindRecordId,
  deriveAuthKeys,
  deriveMemoryIdKey,
  deriveMemoryKey,
  masterKeyFingerprint,
  newMasterKey,
} from './key-derivation.ts'
import { newRecoveryCode, recoveryCodeKey } from './recovery-code.ts'
import {
  MEMORY_RECORD_MAX_BYTES,
  openMemoryRecord,
  openSealedBytes,
  openSealedJson,
  sealBytes,
  sealJson,
  sealMemoryRecord,
  unwrapKey,
  wrapKey,
} from './sealed.ts'

const KEY = new Uint8Array(32).fill(7)

test('what was sealed once still opens, and ids stay the same', async () => {
  // written by the first version; when this fails, nobody can open their meetings any more
  const keys = await deriveAuthKeys(' Ann@Example.ORG ', 'correct horse ')
  // The e-mail was given with blanks and capitals, which are normalised away; the blank at the end
  // of the password counts and must stay.
  expect(keys.authPassword).toBe('uWCakgVPtyUj_caSzSsKX6B58oUvPM84DzLBuqIS3ZE')
  expect(base64UrlEncode(keys.encKey)).toBe('ag8KY0ebP1WvbTP2YkXu_kunMN_Usk_r0tccT3Cz03U')
  expect(masterKeyFingerprint(KEY)).toBe('wk5UH2-zRbJJNInSgMtDXQ')
  expect(base64UrlEncode(deriveMemoryKey(KEY))).toBe('6Fvnx8_4qs-m_FIP4Sg9c0qXOVm-VQ6vGJbMr0ujUd8')
  expect(blindRecordId(deriveMemoryIdKey(KEY), 'item', 'mi_1')).toBe(
    'hBaKa-Ae9PJiJNDCuDqkNsvdDXCsCywa80QTupW-pvA',
  )
  // Has each of the 32 symbols once, so a change anywhere in the alphabet's order shows. At 5 bits
  // a symbol this makes the 20 bytes of a secret.
  const code = '0123-4567-89AB-CDEF-GHJK-MNPQ-RSTV-WXYZ'
  expect(base64UrlEncode(recoveryCodeKey(code))).toBe('eTIaG9SyipS9AtT3814eY_1opLCiJYl2HOZ6xlBgTPc')
  // Sealing draws a random nonce, so its output can't be compared with a stored text; opening one
  // is what can be pinned.
  const sealed = 'v1.TrEWSaVZdBO32LsG.p6Xy5RmQy82tSzvenVfn0JfiifWyyUxO9Hl-R9h0fMA'
  expect(await openSealedJson(KEY, sealed, labels.aadMeetingMeta('m1'))).toEqual({ title: 'Zoë' })
})

test('every purpose has a label of its own', () => {
  // Label builders get the same sample arguments, so two that differ in nothing but their name
  // would give equal texts and shrink the set below.
  const texts = Object.values(labels).map(label => {
    if (typeof label !== 'function') return String(label)
    return (label as (...ids: unknown[]) => string)('a', 'audio', 0)
  })
  expect(new Set(texts).size).toBe(texts.length)
})

test('the web site makes the same keys', async () => {
  const [ours, theirs] = [await deriveAuthKeys('a@b.c', 'pä ss'), await web.deriveAuthKeys('A@b.c ', 'pä ss')]
  expect(theirs.authPassword).toBe(ours.authPassword)
  const masterKey = web.newMasterKey()
  expect(await web.fingerprint(masterKey)).toBe(masterKeyFingerprint(masterKey))
  const wrapped = await web.wrapForPassword(theirs.encKey, masterKey)
  expect(await unwrapKey(ours.encKey, wrapped, labels.AAD_MK_PASSWORD)).toEqual(Buffer.from(masterKey))
  const back = await wrapKey(ours.encKey, masterKey, labels.AAD_MK_PASSWORD)
  // 3 characters for "v1.", 16 for the 12-byte nonce, 1 for the dot and 64 for 48 bytes of key and
  // tag.
  expect(back).toHaveLength(84)
  expect(await web.openWithPassword(theirs.encKey, back)).toEqual(masterKey)
})

test('no nonce is ever used twice', async () => {
  const seals = [
    () => sealJson(KEY, 'same', 'a'),
    () => sealBytes(KEY, utf8Encode('same'), 'a'),
    () => sealMemoryRecord(KEY, 'item', 'w1', 'same'),
  ]
  const sealed = await Promise.all(seals.flatMap(seal => [seal(), seal(), seal()]))
  // The second part is the nonce. Under one key GCM loses its protection when a nonce repeats, so
  // all nine seals must differ there, though key and content are the same.
  expect(new Set(sealed.map(text => text.split('.')[1])).size).toBe(sealed.length)
})

test('a sealed value that was changed, cut, moved or given another key is refused', async () => {
  const label = labels.aadContentKey('m1')
  for (const plaintext of [new Uint8Array(0), utf8Encode('x'), KEY]) {
    const sealed = await sealBytes(KEY, plaintext, label)
    expect(await openSealedBytes(KEY, sealed, label)).toEqual(Buffer.from(plaintext))
    for (const wrong of [labels.aadContentKey('m2'), labels.aadMeetingMeta('m1')]) {
      await expect(openSealedBytes(KEY, sealed, wrong)).rejects.toThrow('decryption failed')
    }
    await expect(openSealedBytes(newMasterKey(), sealed, label)).rejects.toThrow('decryption failed')
    // Goes through version, dots, nonce, ciphertext and tag. Which check refuses depends on the
    // place: a changed dot breaks the format, a changed nonce fails in decryption, so only the
    // common prefix is expected.
    for (let i = 0; i < sealed.length; i++) {
      const other = String.fromCharCode(sealed.charCodeAt(i) ^ 1)
      await expect(
        openSealedBytes(KEY, sealed.slice(0, i) + other + sealed.slice(i + 1), label),
      ).rejects.toThrow(/^e2ee: /)
      await expect(openSealedBytes(KEY, sealed.slice(0, i), label)).rejects.toThrow(/^e2ee: /)
    }
  }
})

const text = (length: number) => base64UrlEncode(new Uint8Array(length))
test.each<[string, string, string]>([
  ['four parts', `v1.${text(12)}.${text(16)}.`, 'unsupported wire format'],
  ['another version', `v2.${text(12)}.${text(16)}`, 'unsupported wire format'],
  ['a short nonce', `v1.${text(11)}.${text(16)}`, 'invalid nonce length'],
  ['less than a tag', `v1.${text(12)}.${text(15)}`, 'ciphertext shorter than GCM tag'],
  ['padding', `v1.${text(12)}.${text(16)}==`, 'invalid base64url'],
])('a sealed text with %s is refused before anything is opened', async (_, sealed, message) => {
  // The one-byte key would be refused as well; getting the format's message shows that the text is
  // parsed before the key is looked at.
  await expect(openSealedBytes(new Uint8Array(1), sealed, '')).rejects.toThrow(message)
})

test('base64url is taken only as the encoder writes it', () => {
  expect(base64UrlDecode('')).toHaveLength(0)
  expect(base64UrlDecode('-_8')).toEqual(Buffer.from([0xfb, 0xff]))
  // A length of 1 or 5 leaves a lone character, too little for a byte. '-_9' would give the same
  // two bytes as '-_8', but its two spare bits are 01 and not zero; taking it would allow two
  // texts for one value.
  for (const wrong of ['A', 'AAAAA', 'AA==', '+/8', 'AA A', 'AA\n', '-_9', 'é']) {
    expect(() => base64UrlDecode(wrong)).toThrow('e2ee: invalid base64url')
  }
})

test('a recovery code opens however people type it', () => {
  const { code, rcKey } = newRecoveryCode()
  expect(code).toMatch(/^([0-9A-HJKMNP-TV-Z]{4}-){7}[0-9A-HJKMNP-TV-Z]{4}$/)
  expect(recoveryCodeKey(code)).toEqual(rcKey)
  const typed = ` ${code.toLowerCase().replaceAll('-', ' ').replaceAll('1', 'l').replaceAll('0', 'o')}\n`
  expect(recoveryCodeKey(typed)).toEqual(rcKey)
  // Nothing, 31 symbols, 33 symbols, and the right length with a U, which the alphabet lacks and
  // the normalising doesn't replace.
  for (const wrong of ['', code.slice(1), `${code}0`, `U${code.slice(1)}`]) {
    expect(() => recoveryCodeKey(wrong)).toThrow('e2ee: invalid recovery code')
  }
  expect(() => crockfordDecode('a')).toThrow('e2ee: invalid Crockford base32 character')
})

test('memory records: size, kind and form are checked before sealing', async () => {
  // 'ä' takes two bytes in UTF-8 and the JSON quotes add two: 1,048,575 letters make exactly
  // 2,097,152 bytes, the limit. The same body with one more full stop is refused below.
  const body = 'ä'.repeat((MEMORY_RECORD_MAX_BYTES - 2) / 2)
  const sealed = await sealMemoryRecord(KEY, 'entity_summary', 'w1', body)
  expect(await openMemoryRecord(KEY, 'entity_summary', 'w1', sealed)).toBe(body)
  await expect(openMemoryRecord(KEY, 'entity_summary', 'w2', sealed)).rejects.toThrow('decryption failed')
  const circular: Record<string, unknown> = {}
  circular.self = circular
  // `undefined` makes `JSON.stringify` return nothing while the circular object makes it throw;
  // both must end in the same message. The id and kind cases fail while the label is built.
  const refused: Array<[kind: string, id: string, body: unknown, message: string]> = [
    ['item', 'w1', `${body}.`, 'too large'],
    ['item', 'w1', undefined, 'not JSON'],
    ['item', 'w1', circular, 'not JSON'],
    ['item', '', {}, 'needs a record id'],
    ['Item', 'w1', {}, 'lowercase kind'],
    ['_item', 'w1', {}, 'lowercase kind'],
    ['item|x', 'w1', {}, 'lowercase kind'],
  ]
  for (const [kind, id, value, message] of refused) {
    await expect(sealMemoryRecord(KEY, kind, id, value)).rejects.toThrow(message)
  }
})

test('keys of a wrong length are refused', async () => {
  const short = new Uint8Array(16)
  // Sealed correctly, so it decrypts; only the length check after that can refuse its 8 bytes.
  const wrapped = await sealJson(KEY, 'no key', 'a')
  await expect(unwrapKey(KEY, wrapped, 'a')).rejects.toThrow('unwrapped key is not 32 bytes')
  await expect(wrapKey(KEY, short, 'a')).rejects.toThrow('wrapped key must be 32 bytes')
  await expect(sealBytes(short, KEY, 'a')).rejects.toThrow('key must be 32 bytes')
  expect(() => masterKeyFingerprint(short)).toThrow('master key must be 32 bytes')
})
