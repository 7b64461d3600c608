/*
 * Checks the failure paths of DictationApi, SttKeyPool and UsageBatcher. The API tests put one
 * canned answer behind a backend and look at the error that comes out. The pool and batcher tests
 * replace the minting or sending function and follow which keys or items come through.
 */
import { expect, test, vi } from 'vitest'
import { backendWith } from '../../../tests/support/backend.ts'
import { SignInEndedError } from '../../accounts/backend-api.ts'
import { DictationApi } from './dictation-api.ts'
import { SttKeyPool } from './key-pool.ts'
import { UsageBatcher } from './usage-batcher.ts'

const request = {
  text: 'hi',
  lang: 'en',
  appCategory: 'docs',
  style: 'neutral',
  dictionaryHints: [] as string[],
} as const
const apiOver = (answer: () => Response) =>
  new DictationApi({
    webBase: 'https://a.example',
    backend: backendWith('https://a.example', async () => answer()),
  })

test.each([
  [
    () => Response.json({ text: '', fallback: true, reason: 'toolong' }),
    { name: 'CleanRejectedError', reason: 'toolong' },
  ],
  [() => Response.json({}), { message: 'no text' }],
  [() => new Response('', { status: 503 }), { message: 'dictation route /api/dictate/clean failed (503)' }],
  [() => Promise.reject(new TypeError('fetch failed')) as never, { name: 'OfflineError' }],
])('clean-up failure %#', (answer, error) =>
  expect(apiOver(answer).clean(request)).rejects.toMatchObject(error),
)

test('an ended sign-in is not taken for a lost connection', () => {
  const backend = backendWith('', undefined, () => null)
  const api = new DictationApi({ webBase: 'https://a.example', backend })
  return expect(api.clean(request)).rejects.toThrow(SignInEndedError)
})

test("a captive portal's page is no silent clip", () =>
  expect(apiOver(() => new Response('<html>')).transcribe(new Uint8Array(1), [])).rejects.toThrow())

test('the pool hands out neither a key about to expire nor one of the last account', async () => {
  let minted = 0
  // Key 1 lasts 59 seconds, less than the pool's margin of 60, so take() mints key 2 and starts on
  // key 3. clear() drops key 3, the next take() mints key 4, and key 5 is then ready in the pool.
  const pool = new SttKeyPool(async () => ({
    key: `key ${++minted}`,
    expiresAt: minted === 1 ? Date.now() + 59_000 : null,
  }))
  // setImmediate fires after the waiting promise callbacks, so a mint begun by warm() has arrived
  // by then.
  const settled = () => new Promise(setImmediate)
  pool.warm()
  await settled()
  expect(await pool.take()).toBe('key 2')
  pool.clear()
  await settled()
  expect(await pool.take()).toBe('key 4')
  await settled()
  expect(await pool.take()).toBe('key 5')
})

test('a batch that failed is sent again, in order', async () => {
  const send = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(undefined)
  const batcher = new UsageBatcher(send)
  for (const words of [1, 2]) {
    batcher.add({ words, speechSec: 1, llmUsed: false, latencyMs: null, outcome: 'inserted' })
    await batcher.flush()
  }
  // The first send fails with item 1, which goes back to the queue, so the second send carries
  // both.
  expect(send.mock.lastCall?.[0]).toMatchObject([{ words: 1 }, { words: 2 }])
})
