/*
 * Checks how KeyEscrowApi turns replies into answers and what it sends, with a backend whose fetch
 * is replaced by a function that records each request. The table covers withdrawals, where status,
 * content type and body together decide the result. The other tests look at headers and bodies, at
 * calls without an account, and at the client's name.
 */
import { expect, test } from 'vitest'
import { backendWith } from '../../../tests/support/backend.ts'
import { escrowClientId, KeyEscrowApi } from './escrow-api.ts'

const KEY = new Uint8Array(32).fill(1)
/**
 * 32 bytes make 43 characters without padding; the cases below spoil this text by one character
 * less or one "=" more.
 */
const MK = Buffer.from(KEY).toString('base64url')

/**
 * Null as the answer makes fetch throw, as it does offline. One Response serves every request and
 * its body can be read only once, so check the result of the first request alone.
 */
function api(answer: Response | null, token: string | null = 'token') {
  const requests: Array<[address: string, options: RequestInit]> = []
  const escrow = new KeyEscrowApi({
    backend: backendWith('https://web', async (address, options = {}) => {
      requests.push([String(address), options])
      if (!answer) throw new TypeError('fetch failed')
      return answer
    }),
    token: async () => token,
    clientId: 'desktop/1',
  })
  return { escrow, requests }
}
const json = (status: number, body: unknown) => Response.json(body, { status })
const page = (status: number) => new Response('<html>', { status, headers: { 'Content-Type': 'text/html' } })

// An error code known to the client wins over the status. With an unknown code the status decides,
// and 404 has no entry there, so "else" ends as escrow_unavailable. A 404 that isn't JSON means
// that the route itself is absent, hence no_escrow.
test.each<[Response | null, unknown]>([
  [json(200, { mk: MK, mkFp: 'fp', kekVersion: 3 }), { mk: Buffer.from(KEY), mkFp: 'fp' }],
  [json(200, { mk: MK.slice(0, 42), mkFp: 'fp' }), { error: 'escrow_unavailable' }],
  [json(200, { mk: `${MK}=`, mkFp: 'fp' }), { error: 'escrow_unavailable' }],
  [json(200, { mk: MK }), { error: 'escrow_unavailable' }],
  [page(200), { error: 'escrow_unavailable' }],
  [page(404), { error: 'no_escrow' }],
  [json(404, { error: 'no_keys' }), { error: 'no_keys' }],
  [json(404, { error: 'else' }), { error: 'escrow_unavailable' }],
  [json(409, null), { error: 'key_mismatch' }],
  [page(401), { error: 'unauthorized' }],
  [page(403), { error: 'account_blocked' }],
  [page(429), { error: 'rate_limited' }],
  [null, { error: 'escrow_unavailable' }],
])('a withdrawal, case %#', async (answer, expected) => {
  expect(await api(answer).escrow.withdraw()).toEqual(expected)
})

test('requests carry the client and the account; without an account none is sent', async () => {
  const { escrow, requests } = api(json(200, { mode: 'e2ee' }))
  expect(await escrow.signupMode()).toBe('e2ee')
  await escrow.remove('fp', 'wrap')
  // The exact comparison also shows that signupMode sends no Authorization, as it asks for nobody
  // in particular.
  expect(requests[0]?.[1].headers).toEqual({ 'X-Tavrine-Client': 'desktop/1', 'Cache-Control': 'no-cache' })
  expect(requests[1]?.[1].headers).toMatchObject({ Authorization: 'Bearer token' })
  expect(JSON.parse(String(requests[1]?.[1].body))).toEqual({
    mkFp: 'fp',
    encMkRc: 'wrap',
    confirmRecoveryWrap: true,
    client: 'desktop/1',
  })

  const nobody = api(json(200, {}), null)
  expect(await nobody.escrow.deposit(KEY, 'fp')).toEqual({ error: 'escrow_unavailable' })
  // The event may be an empty object, because without a token nothing looks into it. The answer
  // "retry" keeps events in the queue until somebody signs in.
  expect(await nobody.escrow.sendEvents([{} as never])).toBe('retry')
  expect(nobody.requests).toEqual([])
})

test('the version names the client only when it can stand in a header', () => {
  expect(escrowClientId('1.3.72')).toBe('desktop/1.3.72')
  for (const wrong of ['', '1.3 72', '1'.repeat(33)]) expect(escrowClientId(wrong)).toBe('desktop/unknown')
})
