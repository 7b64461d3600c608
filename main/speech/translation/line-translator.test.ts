/*
 * Runs LiveLineTranslator against a fake model and fake timers, so that batches, retries and
 * deadlines can be checked without waiting. The helper records the size of each request and, in
 * one list, both the translations and the failure codes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DailyBackgroundLimitError } from '../../ai/llm-client.ts'
import { CodedError } from '../../basics/requests.ts'
import { LiveLineTranslator } from './line-translator.ts'
import { parseNumberedTranslations } from './live-prompt.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * By default the items come back in upper case with their "[1]" marks untouched, so the real
 * parser can read them.
 */
function translating(
  reply: (items: string[]) => string | Promise<string> = items => items.join('\n').toUpperCase(),
) {
  const batches: number[] = []
  const results: string[] = []
  const complete = async ({ user }: { user: string }) => {
    const items = user.split('ITEMS\n')[1]!.split('\n')
    batches.push(items.length)
    return { text: await reply(items), usage: null as never }
  }
  const translator = new LiveLineTranslator(
    { complete },
    'ja',
    ({ lang, text }) => results.push(`${lang} ${text}`),
    code => results.push(code),
  )
  const say = (id: string, text = id, language = 'de', is_final = true) =>
    translator.push({ id, text, language, is_final })
  return { translator, say, batches, results }
}

test('final lines go out in batches; one in the target language needs no request', async () => {
  const { say, batches, results } = translating()
  say('j', 'こんにちは', 'ja')
  say('interim', 'interim', 'de', false)
  for (const id of 'abcdefghi') say(id)
  say('k', 'marked wrongly', 'ja')
  await vi.runAllTimersAsync()
  // The nine letters and the line marked wrongly need the model: 8 and 2. The Japanese line is
  // reported as it is, which makes eleven results.
  expect(batches).toEqual([8, 2])
  expect(results).toHaveLength(11)
})

test('a line that the model leaves out is tried alone, three times in all', async () => {
  const { translator, say, batches, results } = translating(items =>
    items[1] ? '{"items":[{"id":"2","text":"B"}]}' : 'Sorry',
  )
  say('a')
  say('b')
  await translator.drain()
  // Both lines go out together; "a" then goes alone twice more, and its three attempts are used
  // up.
  expect(batches).toEqual([2, 1, 1])
  expect(results).toEqual(['ja B'])
})

test.each(['**[1]** A\n**[2]** B', '1. A\n2. B', '［１］A\n［２］B', '```\n[1]: A\n[2]: B\n```'])(
  'numbers may be written as in %j',
  reply =>
    expect([...parseNumberedTranslations(reply)]).toEqual([
      ['1', 'A'],
      ['2', 'B'],
    ]),
)

test('a target that comes back is served from the cache, and an outdated reply is dropped', async () => {
  const { translator, say, batches, results } = translating()
  say('a', 'old')
  // The batch delay is over, so the request with "old" is already running when the text changes.
  vi.advanceTimersByTime(250)
  say('a', 'new')
  for (const target of ['ja', 'en', 'ja']) {
    translator.setTarget(target)
    await vi.runAllTimersAsync()
  }
  expect(results).toEqual(['ja NEW', 'en NEW', 'ja NEW'])
  // One request each for "old", for "new" and for English; the second "ja" needs none.
  expect(batches).toHaveLength(3)
})

test('what only the user can put right is told once, and tried again when they choose a language', async () => {
  let error: Error | null = new CodedError('llm_needs_model')
  const { translator, say, batches, results } = translating(() => (error ? Promise.reject(error) : '[1] B'))
  for (const id of 'ab') {
    say(id)
    await vi.runAllTimersAsync()
  }
  await translator.drain()
  expect([batches, results]).toEqual([[1], ['llm_needs_model']])
  error = null
  // The same target is accepted here only because the translator is waiting for the user. Both
  // lines are then queued again.
  translator.setTarget('ja')
  await vi.runAllTimersAsync()
  expect(results).toContain('ja B')
})

test('the daily limit ends the requests, and a silent model holds the stop for six seconds only', async () => {
  const limited = translating(() => Promise.reject(new DailyBackgroundLimitError()))
  for (const id of 'ab') {
    limited.say(id)
    await vi.runAllTimersAsync()
  }
  expect(limited.batches).toEqual([1])

  // This reply never comes, so nothing but the deadline in drain can end the wait.
  const silent = translating(() => new Promise(() => {}))
  silent.say('a')
  const drained = silent.translator.drain()
  await vi.advanceTimersByTimeAsync(6000)
  await expect(drained).resolves.toBeUndefined()
})
