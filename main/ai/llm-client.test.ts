/*
 * Sends requests through `LlmClient` and `LlmGateway` over real HTTP to a local service, then
 * checks what arrived there, what came back and which usage was reported. Without an own key a
 * call goes to the relay under `webBase` with the bearer token; with one it goes to the gateway
 * address with that key. All tests share one service: `script` prepares its coming reply and
 * `lastRequest` reads the newest request. Some tests replace `fetch` where they need exact bytes
 * or a reply of their own.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { languageModelRoutes } from '../../local-services/language-model/routes.ts'
import { ModelRelay } from '../../local-services/relay/model-relay.ts'
import { Router } from '../../local-services/router.ts'
import { serviceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import { decodeEmbedding, LlmClient, type LlmRequest } from './llm-client.ts'
import { LlmGateway } from './llm-gateway.ts'
import type { UsageReport } from './llm-usage.ts'

const OWN_KEY = 'own-key-1234'
const TOKEN = 'access-token-5678'
const request: LlmRequest = { task: 'consolidation', system: 'Be short.', user: 'Who is Ana?' }

let service: Router
let base: string
beforeAll(async () => {
  service = new Router(languageModelRoutes(true, { model: null }, { accountOf: () => 'anybody' }), [], true)
  // Port 0 lets the system choose a free one, which `listen` returns.
  base = `http://127.0.0.1:${await service.listen(0)}`
})
afterAll(() => service.close())
// Later tests need the real `fetch` and `Date.now` again to reach the shared service.
afterEach(() => vi.restoreAllMocks())

interface Setup {
  webBase?: string
  key?: string
  bearer?: () => Promise<string>
}

function client({ webBase = base, key, bearer = async () => TOKEN }: Setup = {}) {
  const endpoints = serviceEndpoints({ llmGateway: `${base}/models` } as ServiceHosts)
  const settings = { getApiKey: async () => key ?? null }
  const reports: UsageReport[] = []
  const gateway = new LlmGateway({
    endpoints,
    webBase,
    settings,
    backend: { proxyAvailable: () => true, getSupabaseBearer: bearer },
  })
  // Collects what the gateway announces; a call that fails before it has an answer adds nothing.
  gateway.used.add(report => reports.push(report))
  const llm = new LlmClient(gateway, () => 'chat-model')
  return { llm, reports, endpoints }
}

async function script(reply: object): Promise<void> {
  await fetch(`${base}/control/model-replies`, { method: 'POST', body: JSON.stringify(reply) })
}

function lastRequest() {
  const { headers, body, path } = service.requests.at(-1)!
  return { headers, path, body: JSON.parse(body) }
}

test('the relay hears the task and the parts worth keeping, the gateway of an own key does not', async () => {
  // Holds three things that must be dropped: a blank system part, a system message within the
  // history, and a blank user message.
  const asked: LlmRequest = {
    ...request,
    system: [{ text: 'Rules', cache: true }, { text: ' ' }, { text: 'Facts' }],
    history: [
      { role: 'system', content: 'not mine' },
      { role: 'assistant', content: 'Hello' },
      { role: 'user', content: ' ' },
    ],
    effort: 'low',
  }
  const viaRelay = client()
  await viaRelay.llm.complete(asked)
  const relay = lastRequest()
  expect(relay.path).toBe('/api/llm/chat')
  expect(relay.headers).toMatchObject({
    authorization: `Bearer ${TOKEN}`,
    'x-tavrine-tier': 'memory',
    'x-tavrine-purpose': 'background',
    'x-tavrine-task': 'consolidation',
    'x-tavrine-no-store': '1',
  })
  // Compared as a whole, so an extra field would fail too. The 2000 is the budget when the request
  // names none.
  expect(relay.body).toEqual({
    model: 'chat-model',
    stream: false,
    messages: [
      { role: 'system', content: 'Rules', cache: true },
      { role: 'system', content: 'Facts' },
      { role: 'assistant', content: 'Hello' },
      { role: 'user', content: 'Who is Ana?' },
    ],
    max_tokens: 2000,
    reasoning: { effort: 'low' },
  })

  const own = client({ key: OWN_KEY })
  await own.llm.complete(asked)
  const gateway = lastRequest()
  expect(gateway.path).toBe('/models/api/v1/chat/completions')
  // The headers about tier, purpose and task are meant for the relay and mustn't reach a provider
  // that is asked directly.
  expect(Object.keys(gateway.headers).filter(name => name.startsWith('x-tavrine'))).toEqual([])
  expect(gateway.body).toMatchObject({ model: own.endpoints.modelTierFast, usage: { include: true } })
  // The `cache` mark is gone as well; the relay did get it.
  expect(gateway.body.messages[0]).toEqual({ role: 'system', content: 'Rules' })
})

// Budgets are kept between 1 and 16,000: zero and negative numbers become 1, and 300 passes
// unchanged.
test.each([
  [0, 1],
  [-5, 1],
  [50_000, 16_000],
  [300, 300],
])('an answer budget of %i is sent as %i', async (maxTokens, sent) => {
  await client().llm.complete({ ...request, maxTokens })
  expect(lastRequest().body.max_tokens).toBe(sent)
})

// The lines mix a comment, an event name, JSON that breaks off, a missing space after `data:` and
// a carriage return. The text after `[DONE]` must not appear: its line has no end, so it stays in
// the rest, which is not read once the stream has ended.
test('a stream cut into any chunks gives the same text, and its usage is recorded', async () => {
  const events = [
    ': hello',
    'event: message',
    'data:{"choices":[{"delta":{"content":"会議"}}],"usage":{"prompt_tokens":7}}',
    'data: {"choices":[{"delta":',
    'data: {"choices":[{"delta":{"content":" über"}}]}\r',
    'data: {"choices":[],"usage":{"prompt_tokens":9,"completion_tokens":2,"cost":0.5,"prompt_tokens_details":{"cached_tokens":4}}}',
    'data:[DONE]',
    'data: {"choices":[{"delta":{"content":"never ended"}}]}',
  ].join('\n')
  const bytes = new TextEncoder().encode(events)
  // Single bytes split even the characters, as 会 takes three bytes in UTF-8 and ü two.
  for (const size of [1, 3, 7, bytes.length]) {
    const chunks = Array.from({ length: Math.ceil(bytes.length / size) }, (_, i) =>
      bytes.slice(i * size, (i + 1) * size),
    )
    const { llm, reports } = client()
    const stream = new ReadableStream({
      start(controller) {
        for (const chunk of chunks) controller.enqueue(chunk)
        controller.close()
      },
    })
    vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response(stream))
    let clock = 0
    // Each reading moves the clock by 10, so the times below depend on how often it is read: 10 at
    // the start, 20 at the first piece, 30 at the end. That gives 10 to the first piece and 20 in
    // all; reading the clock for the second piece as well would change the total.
    vi.spyOn(Date, 'now').mockImplementation(() => {
      clock += 10
      return clock
    })
    const pieces: string[] = []
    const { text } = await llm.stream({ ...request, ref: 'm1', onDelta: piece => pieces.push(piece) })
    expect(text).toBe('会議 über')
    expect(pieces).toEqual(['会議', ' über'])
    // The later usage replaces the earlier one: 9 input tokens, neither 7 nor the sum of 16.
    expect(reports).toEqual([
      {
        task: 'consolidation',
        ref: 'm1',
        usage: {
          inputTokens: 9,
          outputTokens: 2,
          cachedInputTokens: 4,
          usd: 0.5,
          ttftMs: 10,
          totalMs: 20,
          // the relay didn't name the tier it served
          tier: 'legacy',
        },
      },
    ])
  }
})

test('a used-up day, another refusal and a cut stream fail, each in its own way, and record nothing', async () => {
  const { llm, reports } = client()
  // The header alone tells a used-up daily allowance from any other 402.
  await script({ status: 402, headers: { 'X-Tavrine-Limit': 'daily_background' } })
  await expect(llm.complete(request)).rejects.toMatchObject({ name: 'DailyBackgroundLimitError' })
  await script({ status: 402, text: 'x'.repeat(400) })
  // Of the 400 characters in the reply, 300 are kept in the message.
  await expect(llm.complete(request)).rejects.toThrow(/^LLM error 402: x{300}$/)
  service.faults.push({ path: '/api/llm/chat', cutAfter: 150, times: 1 })
  await expect(llm.stream(request)).rejects.toThrow()
  expect(reports).toEqual([])
})

test('no key or token stands in an error', async () => {
  await script({ status: 401, text: `Wrong key ${OWN_KEY}.` })
  await expect(client({ key: OWN_KEY }).llm.complete(request)).rejects.toThrow('LLM error 401: Wrong key ….')
  await script({ status: 401, text: `Expired: ${TOKEN}` })
  await expect(client().llm.embed(['a'], 'm1')).rejects.toThrow('LLM error 401: Expired: …')
  // pasted with a line break inside, it can't be sent, and the platform says so by quoting it
  const broken = client({ key: 'own-key\n1234' }).llm.complete(request)
  await expect(broken).rejects.toThrow(/invalid header/)
  // The line break parts the key in two, so either half counts as a leak.
  await expect(broken).rejects.not.toThrow(/own-key|1234/)
})

test('an aborted request ends at once, whatever it waits for', async () => {
  const signingIn = new AbortController()
  // The token never comes, so the abort has to end the wait for the sign-in itself, before any
  // request to the model.
  const waiting = client({ bearer: () => new Promise(() => {}) }).llm.complete({
    ...request,
    signal: signingIn.signal,
  })
  signingIn.abort()
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError' })

  const answering = new AbortController()
  await script({ text: 'one two three four', pieceMs: 20 })
  // Aborts from within the first piece. The remaining words may already be on their way, but must
  // not be handed on.
  const onDelta = vi.fn(() => answering.abort())
  const streaming = client().llm.stream({ ...request, signal: answering.signal, onDelta })
  await expect(streaming).rejects.toMatchObject({ name: 'AbortError' })
  expect(onDelta).toHaveBeenCalledTimes(1)
})

test('both ways give the same vectors; similar texts lie nearer than others', async () => {
  const texts = ['Budget for the spring launch', 'The launch budget in spring', 'Dentist on Monday']
  const { llm, reports } = client()
  const relay = (await llm.embed(texts, 'm1'))!
  const own = (await client({ key: OWN_KEY }).llm.embed(texts, 'm1'))!
  expect([relay.model, own.model]).toEqual(['tvr-words-2', 'byo:baai/bge-m3'])
  expect(own.vectors).toEqual(relay.vectors)
  expect(relay.dims).toBe(relay.vectors[0]!.length)
  // The dot product, which grows as two vectors point the same way.
  const nearness = (a: Float32Array, b: Float32Array) => a.reduce((sum, value, i) => sum + value * b[i]!, 0)
  const [budget, same, other] = relay.vectors as [Float32Array, Float32Array, Float32Array]
  expect(nearness(budget, same)).toBeGreaterThan(nearness(budget, other) + 0.5)
  // One report only, because the client with the own key collects its own. Nothing is streamed, so
  // there is no time to a first piece.
  expect(reports).toMatchObject([{ task: 'embedding', ref: 'm1', usage: { tier: 'embed', ttftMs: null } }])

  await llm.embed(['x'.repeat(10_000)], 'm1')
  // A text of 10,000 characters is cut to 8000 before it is sent.
  expect(lastRequest().body.inputs[0]).toHaveLength(8000)
})

test('a reply that lacks vectors is a failure, or the texts would count as indexed', async () => {
  // First an error inside a 200, then one vector for two texts. Both must throw and record no
  // usage.
  for (const reply of [{ error: { code: 502, message: 'Overloaded' } }, { data: [{ embedding: [1, 2] }] }]) {
    const { llm, reports } = client({ key: OWN_KEY })
    vi.spyOn(globalThis, 'fetch').mockResolvedValue(Response.json(reply))
    await expect(llm.embed(['a', 'b'], 'm1')).rejects.toMatchObject({ code: 'llm_incomplete' })
    expect(reports).toEqual([])
  }
})

test('a service without embeddings answers null; no texts ask nothing', async () => {
  // These statuses mean that the service has no embeddings, which is an answer, not a failure.
  // With an own key a 400 counts as well. A 401 still throws, as the test about keys and tokens
  // shows.
  for (const [key, status] of [
    [OWN_KEY, 400],
    [OWN_KEY, 404],
    [undefined, 404],
    [undefined, 405],
  ] as const) {
    await script({ for: 'embedding', status })
    expect(await client({ key }).llm.embed(['a'], 'm1')).toBeNull()
  }
  const before = service.requests.length
  expect(await client().llm.embed([], 'm1')).toEqual({ model: 'tvr-embed-1', dims: 0, vectors: [] })
  expect(service.requests).toHaveLength(before)
  // Ten bytes hold two floats of four bytes each; the two left over are ignored.
  expect(decodeEmbedding(Buffer.alloc(10).toString('base64'))).toHaveLength(2)
})

test('a model may think for longer than Node.js waits, and is told when nobody does any more', async () => {
  // Node.js's fetch looks up its default sender under this symbol. One of the same class with
  // limits of 50 ms takes its place, so a request that relies on the defaults gives up early.
  const sender = Symbol.for('undici.globalDispatcher.1')
  const patient = Reflect.get(globalThis, sender)
  Reflect.set(globalThis, sender, new patient.constructor({ headersTimeout: 50, bodyTimeout: 50 }))
  onTestFinished(() => void Reflect.set(globalThis, sender, patient))

  // Headers leave with the first write after 1.2 s and the body is complete after 2.4 s, so the
  // wait for either is far beyond 50 ms. The two parts join into one JSON reply.
  const slow = createServer((_, response) => {
    setTimeout(() => response.write('{"choices":[{"message":'), 1200)
    setTimeout(() => response.end('{"content":"At last."}}]}'), 2400)
  })
  await once(slow.listen(0, '127.0.0.1'), 'listening')
  const api = `http://127.0.0.1:${(slow.address() as AddressInfo).port}`
  const model = new ModelRelay({ api, key: undefined, model: 'local', embedModel: '' })
  const relay = new Router(languageModelRoutes(false, { model }, { accountOf: () => 'anybody' }), [])
  // Puts a relay between the client and the slow model, so both hops have to be patient.
  const { llm } = client({ webBase: `http://127.0.0.1:${await relay.listen(0)}` })
  onTestFinished(() => void [relay, slow].map(server => server.close()))

  // The expectation is attached at once and awaited later, so this rejection is already handled
  // while the slow answer is still on its way. It also proves that the short limits are in force.
  const hurried = expect(fetch(api)).rejects.toThrow('fetch failed')
  expect((await llm.complete(request)).text).toBe('At last.')
  await hurried

  const stop = new AbortController()
  // Listens before the request is sent, or the event could be missed; the same goes for `close`
  // before the abort.
  const given = once(slow, 'request')
  const answer = llm.complete({ ...request, signal: stop.signal })
  const [, reply] = await given
  const left = once(reply, 'close')
  stop.abort()
  await expect(answer).rejects.toThrow('aborted')
  await left
  // Closed before it was finished: the abort travelled through the relay to the model's server,
  // which would otherwise go on for nobody.
  expect(reply.writableFinished).toBe(false)
})
