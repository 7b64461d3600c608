/*
 * Decides by example which replies of a provider count as an answer, which are asked for again and
 * which fail with what code. `ask` puts prepared replies in place of the global `fetch` and sends
 * the call through a real `LlmGateway`; `whole`, `streamed` and `piece` build those replies. The
 * budgets of the recorded requests tell how often the model was asked and with how much room.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { serviceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import { askModel } from './llm-answer.ts'
import { LlmGateway } from './llm-gateway.ts'

const PARTIAL = 'The team decided not to'

/** Asks a provider that gives these replies in turn. */
function ask(stream: boolean, replies: Response[], onDelta?: (text: string) => void, mayBeEmpty = false) {
  // Each request takes the next reply from the list, so a test has to supply one for every try it
  // expects.
  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => replies.shift()!)
  onTestFinished(() => fetch.mockRestore())
  const gateway = new LlmGateway({
    endpoints: serviceEndpoints({ llmGateway: 'http://provider' } as ServiceHosts),
    webBase: '',
    settings: { getApiKey: async () => 'key-123' },
    backend: { proxyAvailable: () => false, getSupabaseBearer: async () => '' },
  })
  const used = vi.fn()
  gateway.used.add(used)
  const body = { stream, max_tokens: 32, messages: [] }
  const answer = askModel(
    gateway,
    { task: 'summary', byo: true, url: 'http://provider', token: 'key-123', body },
    { onDelta, mayBeEmpty },
  )
  return {
    answer,
    used,
    budgets: () => fetch.mock.calls.map(([, init]) => JSON.parse(String(init?.body)).max_tokens),
  }
}

const whole = (content: string | null, finish_reason: string | null = 'stop', more = {}) =>
  Response.json({ choices: [{ message: { role: 'assistant', content }, finish_reason }], ...more })

/**
 * Strings go out as they stand, for `[DONE]` and for broken JSON. No line break follows the last
 * event, so `askModel` also has to cope with an unfinished last line.
 */
const streamed = (...events: unknown[]) =>
  new Response(
    events.map(event => `data: ${typeof event === 'string' ? event : JSON.stringify(event)}`).join('\n\n'),
    { headers: { 'Content-Type': 'text/event-stream' } },
  )
const piece = (content: string, finish_reason: string | null = null) => ({
  choices: [{ delta: { content }, finish_reason }],
})
/**
 * Quotes the key so that the table below can prove that it is cut out of the message.
 */
const providerError = { code: 502, message: 'Provider disconnected with key-123' }

test.each<[string, boolean, () => Response, string]>([
  ['an error inside a 200', false, () => Response.json({ error: providerError }), 'llm_unavailable'],
  [
    'no credit inside a 200',
    false,
    () => Response.json({ error: { code: 402, message: '' } }),
    'llm_no_credit',
  ],
  ['a choice that failed', false, () => whole(PARTIAL, 'error'), 'llm_unavailable'],
  ['an answer that was filtered', false, () => whole(PARTIAL, 'content_filter'), 'llm_incomplete'],
  ['an empty answer', false, () => whole(null), 'llm_incomplete'],
  ['an answer that stays cut', false, () => whole(PARTIAL, 'length'), 'llm_incomplete'],
  ["a proxy's page", false, () => new Response('<html>Sign in</html>'), 'llm_incomplete'],
  [
    'an error in a stream',
    true,
    () =>
      streamed(piece(PARTIAL), {
        error: providerError,
        choices: [{ delta: { content: '' }, finish_reason: 'error' }],
      }),
    'llm_unavailable',
  ],
  ['a stream that just stops', true, () => streamed(piece(PARTIAL)), 'llm_incomplete'],
  [
    'a stream that stops within an event',
    true,
    () => streamed(piece(PARTIAL), '{"choices":[{"del'),
    'llm_incomplete',
  ],
  [
    'an error in place of a stream',
    true,
    () => Response.json({ error: { code: 401, message: '' } }),
    'llm_key_refused',
  ],
])('%s is a failure', async (_, stream, reply, code) => {
  // Two replies, because an empty or cut answer is asked for again. Passing `onDelta` doesn't
  // prevent that for a whole reply: only streamed pieces count as watched. They are built
  // separately since a body can be read once.
  const { answer } = ask(stream, [reply(), reply()], () => {})
  const failure = await answer.catch(error => error)
  expect(failure).toMatchObject({ code })
  expect(failure.message).not.toContain('key-123')
})

test.each([
  [false, () => whole('May Opening and', 'length')],
  [false, () => whole('May Opening and', 'MAX_TOKENS')],
  [true, () => streamed(piece('', 'length'), '[DONE]')],
])(
  'an answer that nobody has seen and that was cut is asked for once more with more room',
  async (stream, cut) => {
    const full = stream ? streamed(piece('May opening'), piece('', 'stop')) : whole('May opening')
    const { answer, budgets } = ask(stream, [cut(), full], () => {})
    expect((await answer).text).toBe('May opening')
    // Four times 32 would be 128, which is raised to the least second budget of 4000.
    expect(budgets()).toEqual([32, 4000])
  },
)

test('a model that has no more room leaves its first answer as the one to judge', async () => {
  // A 400 on the second try is taken to mean that the model lacks the room. The first answer then
  // stands, and its cost is still reported although the call fails.
  const tooMuch = () =>
    Response.json({ error: { code: 400, message: 'max_tokens is too large' } }, { status: 400 })
  const cut = whole(PARTIAL, 'length', { usage: { cost: 0.5 } })
  const { answer, used } = ask(false, [cut, tooMuch()])
  await expect(answer).rejects.toMatchObject({ code: 'llm_incomplete' })
  expect(used).toHaveBeenCalledWith(expect.objectContaining({ usage: expect.objectContaining({ usd: 0.5 }) }))
  // only thoughts: the caller may ask again without them
  expect((await ask(false, [whole('', 'length'), tooMuch()], undefined, true).answer).text).toBe('')
  // Here the second try does get an answer, again an empty one, and `mayBeEmpty` returns it
  // instead of throwing.
  expect((await ask(false, [whole('', 'length'), whole('', 'length')], undefined, true).answer).text).toBe('')
})

test('an answer that was watched stays and says that it was cut', async () => {
  const onDelta = vi.fn()
  const { answer, budgets } = ask(true, [streamed(piece(PARTIAL), piece('', 'length'), '[DONE]')], onDelta)
  expect((await answer).text).toBe(`${PARTIAL}…\n\n(The answer reached its length limit and ends here.)`)
  // The closing note is part of the returned text only; neither it nor the empty last piece is
  // handed to `onDelta`.
  expect(onDelta.mock.calls).toEqual([[PARTIAL]])
  expect(budgets()).toHaveLength(1)
})

test('what moderation quotes of a meeting stays out of the error', async () => {
  // In JSON the inner quotes and the backslash are escaped. A removal that stopped at the first
  // quote mark would leave the rest of the sentence in the message.
  const metadata = { reasons: ['violence'], flagged_input: 'Ana said "we \\ kill the project"' }
  const refusal = Response.json({ error: { code: 403, message: 'Flagged', metadata } }, { status: 403 })
  const failure = await ask(false, [refusal]).answer.catch(error => error)
  expect(failure).toMatchObject({ code: 'llm_refused', status: 403 })
  expect(failure.message).toContain('violence')
  expect(failure.message).not.toMatch(/Ana|project/)
})

test.each([
  ['<think>The user wants {"a":1}.\n</think>\n\nYes.', 'Yes.'],
  ['The user wants a yes.\n</think>\n\nYes.', 'Yes.'],
  ['<b>Yes</b>, </think> is a tag.', '<b>Yes</b>, </think> is a tag.'],
  ['<', '<'],
])('of %j only the answer counts', async (written, said) => {
  expect((await ask(false, [whole(written)]).answer).text).toBe(said)
  const shown: string[] = []
  // One event for each character, so every tag arrives split over several pieces.
  const pieces = Array.from(written, character => piece(character))
  const { answer } = ask(true, [streamed(...pieces, '[DONE]')], text => shown.push(text))
  expect((await answer).text).toBe(said)
  // Without an opening tag, nothing shows that the first words are thoughts until `</think>`
  // arrives, and by then they have been handed on. Only the returned text can be put right.
  if (written.startsWith('<think>')) expect(shown.join('').trim()).toBe(said)
})

test('an answer that never got beyond its thoughts is asked for again', async () => {
  // The thoughts are held back from the reader, so nothing was watched and a second try is
  // allowed.
  const thinking = streamed(piece('<think>Let me see'), piece('', 'length'), '[DONE]')
  const { answer, budgets } = ask(true, [thinking, streamed(piece('Yes.'), '[DONE]')], () => {})
  expect((await answer).text).toBe('Yes.')
  expect(budgets()).toEqual([32, 4000])
})

test('content may come in parts', async () => {
  // The text nested in the thinking part must not leak into the answer.
  const content = [
    { type: 'thinking', thinking: [{ type: 'text', text: 'Hm' }] },
    { type: 'text', text: 'Yes.' },
  ]
  expect((await ask(false, [whole(content as never)]).answer).text).toBe('Yes.')
})

test('a server that names no reason for the end has still ended', async () => {
  expect((await ask(false, [whole('Yes.', null)]).answer).text).toBe('Yes.')
  // `[DONE]` is enough of an end. With neither it nor a finish reason, the stream counts as broken
  // off.
  expect((await ask(true, [streamed(piece('Yes.'), '[DONE]')], () => {}).answer).text).toBe('Yes.')
})
