import { KDF_RECORD } from '../../../common/key-labels.ts'
import {
  type Bytes,
  fingerprint,
  fromBase64Url,
  newMasterKey,
  openWithPassword,
  toBase64Url,
  wrapForPassword,
} from './web-keys.ts'

export interface WebSession {
  access_token: string
  user: { id: string; email: string }
}

/** Something the person can be told; the name is that of a sentence on the page. */
export class FormError extends Error {}

const CLIENT = 'web/local'

/** Asks this site's own services; a refusal has the service's code as its message. */
export async function ask<T>(method: string, path: string, body?: unknown, token?: string): Promise<T> {
  const response = await fetch(path, {
    method,
    headers: {
      apikey: 'local',
      'X-Tavrine-Client': CLIENT,
      ...(token ? { Authorization: `Bearer ${token}` } : {}),
      ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
    },
    body: body === undefined ? null : JSON.stringify(body),
  })
  const answer = await response.json().catch(() => null)
  if (!response.ok) throw new Error(answer?.error_code ?? answer?.error ?? String(response.status))
  return answer
}

/**
 * The account's master key: the copy that the key service keeps, else the one that the password opens. An account
 * that has no keys yet gets them here, as the application would make them.
 */
export async function masterKeyOf({ access_token, user }: WebSession, encKey: Bytes | null): Promise<Bytes> {
  const kept = await ask<{ mk: string }>('GET', '/api/keys/escrow', undefined, access_token).catch(() => null)
  if (kept) return fromBase64Url(kept.mk)
  const rows = await ask<Array<{ enc_mk_pw: string | null }>>(
    'GET',
    `/backend/rest/v1/user_keys?select=enc_mk_pw&user_id=eq.${user.id}`,
    undefined,
    access_token,
  )
  if (!rows[0]) return makeKeys(access_token, user.id, encKey)
  if (!encKey || !rows[0].enc_mk_pw) throw new FormError('locked')
  return openWithPassword(encKey, rows[0].enc_mk_pw).catch(() => {
    throw new FormError('locked')
  })
}

async function makeKeys(token: string, userId: string, encKey: Bytes | null): Promise<Bytes> {
  const masterKey = newMasterKey()
  const mkFp = await fingerprint(masterKey)
  await ask('POST', '/api/keys/escrow', { mk: toBase64Url(masterKey), mkFp, client: CLIENT }, token)
  const row = {
    user_id: userId,
    kdf: KDF_RECORD,
    enc_mk_pw: encKey && (await wrapForPassword(encKey, masterKey)),
    enc_mk_rc: null,
    mode: 'standard',
    mk_fp: mkFp,
  }
  await ask('POST', '/backend/rest/v1/user_keys', row, token)
  return masterKey
}
