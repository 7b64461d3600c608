/*
 * Checks which key reaches the speech and model services, and what the application says when they
 * refuse it. One local server plays both services and notes path, Authorization header and model
 * of what it gets, while the application is launched with its hosts or its environment pointing
 * there and one meeting already saved. The tests then call the application's own interface in the
 * page, and its backend directly, and compare the results with the noted requests. The refusal
 * status is an object shared with the running server, so a test changes later replies by setting
 * it.
 */
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocketServer } from 'ws'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type App, launchApp } from '../support/launch.ts'

/**
 * Exists only inside the page, so just the callbacks given to page.evaluate can use it. Those
 * callbacks are sent over as source and can't see variables of this module.
 */
declare const pellwyn: Pellwyn

/** Plays the real speech and model providers on a port of its own, and refuses as they document it. */
async function startProvider() {
  // An entry reads like "/v1/transcriptions Bearer own-speech-secret stt-async-v6"; where the body
  // names no model, trimming leaves path and header.
  const requests: string[] = []
  // Handlers read this at the time of a request. It has to stay one object: a bare number would be
  // copied on return, and a test could no longer change it. 0 means that requests are accepted.
  const state = { refusal: 0 }
  const tokens = [{ text: 'Hello from Basel.', start_ms: 0, end_ms: 900, speaker: '1', is_final: true }]
  // The first pattern that fits wins, so the order matters: a path such as
  // /v1/transcriptions/x/transcript also fits the third pattern, which would answer without
  // tokens. The last one takes what is left, chat completions among it.
  const replies: Array<[path: RegExp, reply: object]> = [
    [/temporary-api-key$/, { api_key: 'temporary' }],
    [/transcript$/, { tokens }],
    [/^\/v1\/(files|transcriptions)/, { id: 'x', status: 'completed' }],
    [/./, { choices: [{ message: { content: '# Meeting Summary\n\nFrom the real model.' } }] }],
  ]
  const server = createServer(async (request, response) => {
    const { url = '', headers } = request
    // A pattern rather than JSON.parse, because uploaded audio comes this way too and would make
    // the parser throw.
    const model = /"model":"([^"]+)"/.exec(await text(request))?.[1] ?? ''
    requests.push(`${url} ${headers.authorization} ${model}`.trim())
    // Repeats the key on purpose of the later log checks: if the application logged this reply,
    // the key would turn up there.
    const refusal = { error: `Refused ${headers.authorization}` }
    response.writeHead(state.refusal || 200)
    response.end(JSON.stringify(state.refusal ? refusal : replies.find(([path]) => path.test(url))![1]))
  })
  // Shares the port with the HTTP server. Upgrade requests go to this listener and not to the
  // handler above, which is why a connection is noted separately.
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket, { url, headers }) => {
    requests.push(`${url} ${headers.authorization}`)
    // The refusal comes only after the connection was accepted and a first message arrived. With
    // the user's own key, starting therefore succeeds and the problem follows through onFatal.
    socket.once('message', () => {
      if (!state.refusal) return
      socket.send(JSON.stringify({ tokens: [], error_code: state.refusal, error_message: 'Refused.' }))
      socket.close()
    })
    socket.on('message', data => String(data) === '' && socket.send('{"finished":true}'))
  })
  // Port 0 lets the system choose a free one. The wait is needed because server.address() returns
  // null until the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  return { host: `127.0.0.1:${(server.address() as AddressInfo).port}`, requests, state }
}

async function start(hosts: object, env: Record<string, string> = {}): Promise<App> {
  const TAVRINE_HOSTS = join(mkdtempSync(join(tmpdir(), 'hosts-')), 'hosts.json')
  // Written before the launch, since the application is told only the path.
  writeFileSync(TAVRINE_HOSTS, JSON.stringify(hosts))
  const app = await launchApp({ env: { TAVRINE_HOSTS, ...env } })
  // Registered before the page is filled, so the application is discarded even if signing up or
  // saving fails.
  onTestFinished(() => app.discard())
  await app.page.evaluate(async () => {
    await pellwyn.auth.signUp('anna@example.com', 'a long password')
    const speakers = [{ id: 0, label: 'Me' }]
    const metadata = {
      meeting_id: 'm1',
      title: 'Plan',
      date: '2026-03-01T09:30:00.000Z',
      duration_seconds: 9,
      languages_detected: ['en'],
      speakers,
    }
    await pellwyn.files.saveMeeting('m1', metadata, [
      { speaker_id: 0, text: 'We decided to open in May.', start: 0, end: 9 },
    ])
  })
  return app
}

/**
 * Goes through live speech, summary, re-processing and the multi-pass run one after another in a
 * single page call. Refusals are expected back as values with a code or an error, so one refused
 * step doesn't keep the next from running.
 */
function transcribeAndSummarize(app: App) {
  return app.page.evaluate(async () => {
    // Subscribed before the start, so that a fatal error arriving while start is still pending
    // isn't missed.
    const refused = new Promise(resolve => pellwyn.stt.onFatal(({ problem }) => resolve(problem)))
    const speech = await pellwyn.stt.start()
    // A second without a fatal error yields undefined, which is what the test with accepted keys
    // expects as its problem.
    const problem = await Promise.race([refused, new Promise(resolve => setTimeout(resolve, 1000))])
    await pellwyn.stt.stop()
    const summary = await pellwyn.summary.regenerate('m1')
    const again = await pellwyn.diarize.reprocess(new Float32Array(16_000), 0, 'en')
    return {
      speech,
      problem,
      summary,
      again,
      multiPass: await pellwyn.diarize.ultra(new Float32Array(16_000)),
    }
  })
}

/** What dictation, import and the multi-pass run ask the backend for, here in the name of another account. */
async function askBackend(app: App) {
  const post = async (path: string, body: BodyInit, token = '') => {
    const reply = await fetch(app.services + path, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}`, apikey: 'local' },
      body,
    })
    return (await reply.json()) as Record<string, unknown>
  }
  // A random address, because the first test asks the same backend twice and signs up anew each
  // time.
  const account = JSON.stringify({ email: `${crypto.randomUUID()}@example.com`, password: 'a long password' })
  const token = String((await post('/backend/auth/v1/signup', account)).access_token)
  return {
    key: (await post('/api/dictate/token', '', token)).key,
    backup: (await post('/api/token/stt-backup', '', token)).error,
    cleaned: (
      await post(
        '/api/dictate/clean',
        JSON.stringify({ text: 'um meeting summary from the real model' }),
        token,
      )
    ).text,
    file: JSON.stringify(await post('/api/transcribe', new Uint8Array(999), token)),
    multiPass: JSON.stringify(await post('/api/ultra-diarize', new Uint8Array(999), token)),
  }
}

async function localRequests(app: App): Promise<string> {
  return (await app.control('requests')).text()
}

function logsOf(app: App): string {
  // Names are relative to the profile, and the first folder's name has to end in "logs":
  // "logs/main.log" fits, "data/logs/main.log" doesn't, since the first part can't cross a slash.
  const files = readdirSync(app.profile, { recursive: true, encoding: 'utf8' }).filter(name =>
    /^[^/]*logs\/.*\.(log|jsonl)$/.test(name),
  )
  return app.output + files.map(name => readFileSync(join(app.profile, name), 'utf8')).join('')
}

test('keys from Settings go to the providers wherever a key is used, and a refusal says why', async () => {
  const { host, requests, state } = await startProvider()
  const app = await start({
    llmGateway: `http://${host}`,
    sttApi: `http://${host}`,
    sttLive: `ws://${host}`,
    models: { modelSummary: 'my-model' },
  })
  // The hosts already point at the provider here, but without a key the summary still comes from
  // the simple rules.
  const standIn = await app.page.evaluate(() => pellwyn.summary.regenerate('m1'))
  expect(standIn).toMatchObject({ data: expect.stringContaining('Simple rules wrote this') })
  expect(await askBackend(app)).toMatchObject({ key: expect.not.stringMatching(/^temporary|^$/) })

  await app.page.evaluate(async () => {
    await pellwyn.settings.setApiKey('sttApiKey', 'own-speech-secret')
    await pellwyn.settings.setApiKey('llmApiKey', 'own-model-secret')
  })
  expect(await transcribeAndSummarize(app)).toMatchObject({
    speech: { success: true },
    problem: undefined,
    summary: { data: expect.stringContaining('From the real model.') },
  })
  expect(await askBackend(app)).toEqual({
    key: 'temporary',
    // nothing rough may go on with what the real service has begun
    backup: 'no_backup',
    cleaned: expect.stringContaining('From the real model.'),
    file: expect.stringContaining('Hello from Basel.'),
    multiPass: expect.stringContaining('Hello from Basel.'),
  })
  // Other requests may stand between these, and their order is free; the next check covers the
  // rest.
  expect(requests).toEqual(
    expect.arrayContaining([
      '/transcribe-websocket Bearer own-speech-secret',
      '/v1/transcriptions Bearer own-speech-secret stt-async-v6',
      '/api/v1/chat/completions Bearer own-model-secret my-model',
    ]),
  )
  // The list goes back to the launch, so this also shows that the calls made before the keys were
  // set didn't reach the provider.
  expect(requests.filter(request => !request.includes('Bearer own-'))).toEqual([])

  for (const [status, problem, summary] of [
    [
      401,
      'The speech service refused the key. Check it in Settings under “Your own API keys”.',
      'llm_key_refused',
    ],
    [402, 'The account at the speech service has no credit left.', 'llm_no_credit'],
  ] as const) {
    state.refusal = status
    expect(await transcribeAndSummarize(app)).toMatchObject({
      speech: { success: true },
      problem,
      summary: { code: summary },
      again: { error: problem },
      multiPass: { error: problem },
    })
  }
  // Comes after the refusals, whose replies contain the key, so error reports are searched as well
  // as ordinary requests.
  expect((await localRequests(app)) + logsOf(app)).not.toMatch(/own-\w+-secret/)

  await app.page.evaluate(() => pellwyn.settings.setApiKey('llmApiKey', ''))
  expect(readdirSync(app.profile)).not.toContain('pellwyn-settings.json.bak')
})

test('the local backend relays with the keys of its environment, which the application never sees', async () => {
  const { host, requests, state } = await startProvider()
  // Only the live speech host is redirected in the application. The other provider addresses go to
  // the backend through its environment, together with the keys.
  const app = await start(
    { sttLive: `ws://${host}` },
    {
      TAVRINE_SPEECH_KEY: 'relay-speech-secret',
      TAVRINE_SPEECH_API: `http://${host}`,
      TAVRINE_MODEL_KEY: 'relay-model-secret',
      TAVRINE_MODEL_API: `http://${host}/v1`,
      TAVRINE_MODEL: 'small',
    },
  )
  const { summary } = await transcribeAndSummarize(app)
  expect(summary).toMatchObject({ data: expect.stringContaining('From the real model.') })
  // Shows the path of the keys: the backend trades its speech key for a temporary one, the socket
  // is opened with that, and the model is asked with the backend's second key.
  expect(requests).toEqual(
    expect.arrayContaining([
      '/v1/auth/temporary-api-key Bearer relay-speech-secret',
      '/transcribe-websocket Bearer temporary',
      '/v1/chat/completions Bearer relay-model-secret small',
    ]),
  )
  expect(requests.filter(request => !/Bearer (relay-|temporary)/.test(request))).toEqual([])

  state.refusal = 401
  const refused = await transcribeAndSummarize(app)
  // Here the refusal already meets the request for a temporary key, so start itself fails with a
  // code instead of reporting through onFatal.
  expect(refused).toMatchObject({ speech: { code: 'stt_key_refused' }, summary: { code: 'llm_key_refused' } })
  expect(JSON.stringify(refused) + logsOf(app)).not.toMatch(/relay-\w+-secret/)
})
