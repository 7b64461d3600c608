/*
 * Runs the batch transcriber and the multi-pass diarizer against a stubbed `fetch`, and checks the
 * chunk arithmetic and the joining of lanes directly. `setUp` queues the replies, so their order
 * in a test must match the order in which the code sends its requests. It also records those
 * requests, from which the tests read retries, deletions and what one pass hands to the next.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { backendWith } from '../../../tests/support/backend.ts'
import { turns } from '../../../tests/support/spoken-lines.ts'
import { joinUnnamedLanes } from '../multi-pass/lane-names.ts'
import { UltraDiarizer } from '../multi-pass/ultra-diarizer.ts'
import { BatchTranscriber } from './batch-transcriber.ts'
import { mergeChunkTokens, planChunks } from './chunks.ts'

/**
 * Silent but not empty: with no samples the transcriber returns null before it sends a request.
 */
const second = new Float32Array(16_000)
afterEach(() => vi.unstubAllGlobals())

/** Each request takes the next reply; a number is a refusal. */
function setUp(replies: unknown[], key: string | null = null) {
  const requests: Array<{ call: string; body: unknown }> = []
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', body }: RequestInit) => {
    requests.push({ call: `${method} ${url}`, body })
    // Past the end of the queue a request succeeds with an empty object, which is what the
    // deletions get.
    const reply = replies.shift() ?? {}
    return typeof reply === 'number'
      ? Response.json({ error: 'no' }, { status: reply })
      : Response.json(reply)
  })
  const account = new AbortController()
  const deps = {
    backend: backendWith(),
    account: () => ({ userId: 'a', email: null, signal: account.signal }),
    endpoints: { modelSttFile: '', sttBatchApi: '', sttDiarizePath: '/diarize' },
    settings: { getApiKey: async () => key },
    languageHints: () => null,
  }
  const calls = () => requests.map(({ call }) => call)
  return { transcriber: new BatchTranscriber(deps), ultra: new UltraDiarizer(deps), requests, calls, account }
}

test('what two chunks both hear is kept once, and their speakers stay apart', () => {
  expect(planChunks(838 * 16_000)).toHaveLength(1)
  const plan = planChunks(838 * 16_000 + 1)
  expect(plan[1]).toMatchObject({ offsetSec: 830, ownedStartSec: 838, ownedEndSec: Number.POSITIVE_INFINITY })
  // The same two tokens on each chunk's own clock: the second chunk starts at 830 s and hears them
  // at 7990 and 8000 ms. The one before 838 s stays with the first chunk, the one on the border
  // goes to the second, where speaker 2 becomes 1 * 100 + 2.
  const heard = (offset: number) =>
    [837_990, 838_000].map(ms => ({ text: 'a', start_ms: ms - offset, speaker: '2' }))
  expect(mergeChunkTokens(plan, [heard(0), heard(830_000)])).toMatchObject([
    { start_ms: 837_990, speaker: '2' },
    { start_ms: 838_000, end_ms: 838_000, speaker: '102' },
  ])
})

test('the relay is tried twice, and told of an import', async () => {
  // Two replies for each call: the first call recovers from its 500, the second fails twice and
  // reports the last status.
  const { transcriber, calls } = setUp([500, { tokens: [{ text: 'Hi', speaker: '1' }] }, 500, 429])
  const result = await transcriber.transcribe(second, {
    inPerson: false,
    import: { fileSec: 1.2, locale: 'ja' },
  })
  expect(result).toMatchObject({
    utterances: [{ text: 'Hi', channel: 1 }],
    speakers: [{ id: 0, label: 'Me' }],
  })
  // The second request is the retry. Null hints fall back to en and ja, and 1.2 s is rounded up to
  // 2.
  expect(calls()[1]).toBe(
    'POST /diarize?language_hints=en%2Cja&format=mp3&purpose=import&import_sec=2&locale=ja',
  )
  await expect(transcriber.transcribe(second, { inPerson: true })).rejects.toThrow(
    'STT diar proxy failed (429)',
  )
})

test('nothing is sent once the account has changed', async () => {
  const { transcriber, calls, account } = setUp([])
  // The call has already taken the account's signal when it first waits, so the abort reaches it
  // before a chunk is posted.
  const running = transcriber.diarizeViaProxy(second, { inPerson: true })
  account.abort()
  await expect(running).rejects.toThrow('aborted')
  expect(calls()).toEqual([])
})

test.each([
  [[{ id: 'f' }, 402], 'no credit left', ['DELETE /v1/files/f']],
  [
    [{ id: 'f' }, { id: 't' }, { status: 'error' }],
    'STT batch error: unknown',
    ['DELETE /v1/transcriptions/t', 'DELETE /v1/files/f'],
  ],
])('a failure with an own key leaves no audio at the service: %j', async (replies, message, deletions) => {
  const { transcriber, calls } = setUp(replies, 'key')
  await expect(transcriber.transcribe(second, { inPerson: true })).rejects.toThrow(message)
  // The deletions run unawaited after the rejection, hence the polling. The transcription goes
  // before the file it was made from.
  await expect.poll(() => calls().filter(call => call.startsWith('DELETE'))).toEqual(deletions)
})

const engine = (id: string, ...lanes: string[]) => ({
  id,
  utterances: lanes.map((lane, i) => ({ lane, text: 'words', start: i * 5, end: i * 5 + 4 })),
})

test('the multi-pass run survives its optional passes, and takes only names it knows', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // Mallory is in neither the lanes nor the roster, and index 9 lies past the four lines, so
  // neither override shows in the result.
  const attribution = {
    lanes: { a: { name: 'Maya' } },
    turnOverrides: [
      { index: 0, name: 'Mallory' },
      { index: 9, name: 'Maya' },
    ],
  }
  const qa = { issues: [{ type: 'mislabeled', index: 3, suggestedName: 'Kenji' }], overallConfidence: 'low' }
  const engines = [engine('stt-1'), engine('short', 'a'), engine('long', 'a', 'b', 'c', 'b')]
  const { ultra, requests } = setUp([{ engines }, 500, 500, { result: attribution }, { result: qa }])
  const steps: string[] = []
  const options = { roster: [{ name: 'Kenji' }], meRanges: [{ start: 0, end: 4 }] }
  const result = await ultra.run(second, options, ({ step, total, key }) =>
    steps.push(`${step}/${total} ${key}`),
  )
  expect(steps).toEqual(['1/5 transcribe', '2/5 profile', '3/5 consensus', '4/5 attribute', '5/5 qa'])
  expect(result.speakers.map(({ label }) => label)).toEqual(['Maya', 'Speaker 2', 'Speaker 3', 'Kenji'])
  expect(result.utterances.map(({ channel }) => channel)).toEqual([0, 1, 1, 1])
  expect(result).toMatchObject({ enginesUsed: 2, overallConfidence: 'low' })
  // The fourth request is the attribution. The profile and consensus passes were refused with 500,
  // so it carries empty values for both.
  expect(JSON.parse(String(requests[3]?.body))).toMatchObject({
    meta: { ownerLane: 'a' },
    profiles: {},
    consensusFlags: [],
  })
})

test('who spoke before joins the voices that no pass could name', () => {
  const lanes = ['0:a', '0:b', '1:a', '1:b', '2:x']
  const lines = lanes.map((lane, i) => ({ lane, text: 'words', start: i * 10, end: i * 10 + 10 }))
  const names = ['Speaker 1', 'Maya', 'Speaker 3', 'Speaker 4', 'Speaker 5']
  // By the numbers given to `turns`, the third line shares a voice with Maya's and the fourth with
  // the first, so they take those names; the last shares with nobody and keeps its own.
  expect(joinUnnamedLanes(lines, names, turns(0, 1, 1, 0, 2))).toEqual([
    'Speaker 1',
    'Maya',
    'Maya',
    'Speaker 1',
    'Speaker 5',
  ])
})

test('the multi-pass run fails with its attribution', async () => {
  // With one engine the third reply already reaches the attribution, so the consensus pass sends
  // no request.
  const { ultra } = setUp([{ engines: [engine('stt-1', 'a')] }, {}, 503])
  await expect(ultra.run(second, {}, () => {})).rejects.toThrow('Attribution pass failed (503): no')
  const { ultra: unpaid } = setUp([{ engines: [engine('stt-1', 'a')] }, {}, 402])
  await expect(unpaid.run(second, {}, () => {})).rejects.toMatchObject({ code: 'llm_no_credit' })
})
