/*
 * Runs the company streams against a fake backend and compares the events they push with what is
 * expected. `streaming` answers a POST with a body whose chunks and ending the test chooses, and
 * leaves other requests to `testBackend`. `allEvents` waits for the closing event, after which a
 * test can also look at `backend.sent` to see which requests went out.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { CompanyChatMessage, CompanyChatPush } from '../../common/company/chat-events.ts'
import { passTime, refused, testBackend } from '../../tests/support/company-client.ts'

afterEach(() => vi.useRealTimers())

const question: CompanyChatMessage[] = [{ role: 'user', content: 'Why?' }]
/**
 * Ends in CRLF, while the hand-written lines in the tests end in a bare LF, so both endings are
 * covered.
 */
const delta = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\r\n`

/** Sends the chunks, and then ends, breaks or stays open until the request is aborted. */
function streaming(chunks: Uint8Array[], then: 'end' | 'break' | 'wait') {
  return testBackend((request, { signal }) => {
    if (!request.startsWith('POST')) return undefined
    // A copy for each POST, because `pull` empties the list.
    const left = [...chunks]
    return new Response(
      new ReadableStream({
        // This hand-made Response isn't tied to the request's signal, so the abort must be passed
        // on here. Otherwise a reader would wait forever in the 'wait' case, where `pull` neither
        // adds a chunk nor closes.
        start: stream => signal?.addEventListener('abort', () => stream.error(signal.reason)),
        pull: stream => {
          if (left.length > 0) stream.enqueue(left.shift())
          else if (then === 'end') stream.close()
          else if (then === 'break') stream.error(new Error('cut'))
        },
      }),
    )
  })
}

const eventsOf = (backend: { pushed: unknown[] }) =>
  (backend.pushed as CompanyChatPush[]).map(({ event }) => event)

async function allEvents(backend: { pushed: unknown[] }) {
  await vi.waitFor(() => expect(eventsOf(backend).at(-1)?.type).toMatch(/^(end|error)$/), { interval: 1 })
  return eventsOf(backend)
}

test('a stream may be split at any byte, and its last line needs no ending', async () => {
  // The comment, the broken JSON and the empty delta must yield no event. Each character of 日本
  // takes three bytes in UTF-8 and so arrives over three chunks.
  const bytes = Buffer.from(
    `: hello\ndata: {broken\n${delta('')}${delta('日本')}data: {"tavrine":{"type":"done","used":[1,"x"]}}`,
  )
  const backend = streaming(
    [...bytes].map(byte => Uint8Array.of(byte)),
    'end',
  )
  backend.signIn().chatStart('c', question, { kind: 'person', id: 'p1' })
  expect(await allEvents(backend)).toEqual([
    { type: 'delta', text: '日本' },
    { type: 'done', used: [1], meetingsCited: [] },
    { type: 'end' },
  ])
  expect(backend.sent).toEqual([
    'POST /chat {"messages":[{"role":"user","content":"Why?"}],"person_id":"p1"}',
  ])
})

test.each([
  ['nothing', []],
  ["the provider's own error", ['a', '{"error":{"message":"Overloaded","code":502}}']],
])('an answer that ends with %s is an error', async (_, [text, error]) => {
  // The first case has neither text nor error, so only [DONE] is sent and no delta comes before
  // it.
  const chunks = text && error ? [delta(text), `data: ${error}\n\n`] : ['data: [DONE]\n\n']
  const backend = streaming(
    chunks.map(chunk => Buffer.from(chunk)),
    'end',
  )
  backend.signIn().chatStart('c', question, null)
  expect((await allEvents(backend)).at(-1)).toEqual({ type: 'error', error: 'llm_unavailable' })
})

test('a broken connection is an error', async () => {
  // The first 20 characters stop inside the JSON, so no complete line, and thus no delta, comes
  // before the break.
  const backend = streaming([Buffer.from(delta('a').slice(0, 20))], 'break')
  backend.signIn().chatStart('c', question, null)
  expect(await allEvents(backend)).toEqual([{ type: 'error', error: 'network' }])
})

test.each(['cancelled', 'signed out', 'idle'])('a stream that is %s ends and keeps its text', async how => {
  // The idle limit needs only these two, and the streams' promises go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const backend = streaming([Buffer.from(delta('a'))], 'wait')
  const client = backend.signIn()
  client.chatStart('c'.repeat(80), question, null)
  // The delta shows that the stream is open and being read before it is stopped.
  await vi.waitFor(() => expect(backend.pushed).toHaveLength(1))
  // Started with 80 characters and cancelled with 64: this works only if both are reduced to the
  // same id.
  if (how === 'cancelled') client.chatCancel('c'.repeat(64))
  else if (how === 'signed out') client.signOut()
  else vi.advanceTimersByTime(120_000)
  expect(await allEvents(backend)).toEqual([{ type: 'delta', text: 'a' }, { type: 'end' }])
})

test('without a question nothing is sent', async () => {
  const backend = testBackend()
  backend.signIn().chatStart('c', [...question, { role: 'assistant', content: 'So.' }], null)
  expect([await allEvents(backend), backend.sent]).toEqual([
    [{ type: 'error', error: 'invalid_question', status: 400 }],
    [],
  ])
})

test('a search that is stopped before the probe has answered is never sent', async () => {
  const backend = testBackend()
  const client = backend.signIn()
  client.agenticStart('a', question)
  client.chatCancel('a')
  // The probe has its own signal, so GET /agentic still goes out, but no POST follows.
  expect([await allEvents(backend), backend.sent]).toEqual([[{ type: 'end' }], ['GET /me', 'GET /agentic']])
})

test('a missing agentic search is looked for again after five minutes', async () => {
  let status = 404
  const backend = testBackend(request => (request === 'GET /agentic' ? refused(status) : undefined))
  const client = backend.signIn()
  expect(await client.agenticAvailable()).toBe(false)
  // A 403 would count as available, but the remembered 404 still answers until its five minutes
  // are over.
  status = 403
  expect(await client.agenticAvailable()).toBe(false)
  passTime(300_000)
  expect(await client.agenticAvailable()).toBe(true)
})
