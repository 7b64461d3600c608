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
import { type App, launchApp } from './launch.ts'

declare const pellwyn: Pellwyn

/** Plays the real speech and model providers on a port of its own. */
async function startProvider() {
  const requests: string[] = []
  const state = { refusal: 0 }
  const server = createServer(async (request, response) => {
    const { model = '' } = JSON.parse(await text(request))
    requests.push(`${request.url} ${request.headers.authorization} ${model}`.trim())
    const content = '# Meeting Summary\n\nFrom the real model.'
    const reply = request.url?.includes('temporary')
      ? { api_key: 'temporary' }
      : { choices: [{ message: { content } }] }
    response.writeHead(state.refusal || 200)
    response.end(
      JSON.stringify(state.refusal ? { error: `Refused ${request.headers.authorization}` } : reply),
    )
  })
  const sockets = new WebSocketServer({
    server,
    verifyClient: (_, done) => done(!state.refusal, state.refusal),
  })
  sockets.on('connection', (socket, { url, headers }) => {
    requests.push(`${url} ${headers.authorization}`)
    socket.on('message', data => String(data) === '' && socket.send('{"finished":true}'))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  return { host: `127.0.0.1:${(server.address() as AddressInfo).port}`, requests, state }
}

async function start(hosts: object, env: Record<string, string> = {}): Promise<App> {
  const TAVRINE_HOSTS = join(mkdtempSync(join(tmpdir(), 'hosts-')), 'hosts.json')
  writeFileSync(TAVRINE_HOSTS, JSON.stringify(hosts))
  const app = await launchApp({ env: { TAVRINE_HOSTS, ...env } })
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

function transcribeAndSummarize(app: App) {
  return app.page.evaluate(async () => {
    const speech = await pellwyn.stt.start()
    await pellwyn.stt.stop()
    return { speech, summary: await pellwyn.summary.regenerate('m1') }
  })
}

async function localRequests(app: App): Promise<string> {
  return (await fetch(`${app.services}/control/requests`)).text()
}

function logsOf(app: App): string {
  const files = readdirSync(app.profile, { recursive: true, encoding: 'utf8' }).filter(name =>
    /^[^/]*logs\/.*\.(log|jsonl)$/.test(name),
  )
  return app.output + files.map(name => readFileSync(join(app.profile, name), 'utf8')).join('')
}

test('own keys go to the providers and nowhere else, and a refusal says why', async () => {
  const { host, requests, state } = await startProvider()
  const app = await start({
    llmGateway: `http://${host}`,
    sttLive: `ws://${host}`,
    models: { modelSummary: 'my-model' },
  })
  const standIn = await app.page.evaluate(() => pellwyn.summary.regenerate('m1'))
  expect(standIn).toMatchObject({ data: expect.stringContaining('Simple rules wrote this') })

  await app.page.evaluate(async () => {
    await pellwyn.settings.setApiKey('sttApiKey', 'own-speech-secret')
    await pellwyn.settings.setApiKey('llmApiKey', 'own-model-secret')
  })
  expect(await transcribeAndSummarize(app)).toMatchObject({
    speech: { success: true },
    summary: { data: expect.stringContaining('From the real model.') },
  })
  expect(requests).toEqual(
    expect.arrayContaining([
      '/transcribe-websocket Bearer own-speech-secret',
      '/api/v1/chat/completions Bearer own-model-secret my-model',
    ]),
  )

  for (const [status, speech, summary] of [
    [401, 'stt_key_refused', 'llm_key_refused'],
    [402, 'stt_no_credit', 'llm_no_credit'],
    [503, 'unreachable', 'llm_unavailable'],
  ] as const) {
    state.refusal = status
    expect(await transcribeAndSummarize(app)).toMatchObject({
      speech: { code: speech },
      summary: { code: summary },
    })
  }
  expect((await localRequests(app)) + logsOf(app)).not.toMatch(/own-\w+-secret/)

  await app.page.evaluate(() => pellwyn.settings.setApiKey('llmApiKey', ''))
  expect(readdirSync(app.profile)).not.toContain('pellwyn-settings.json.bak')
})

test('the local backend relays with the keys of its environment, which the application never sees', async () => {
  const { host, requests, state } = await startProvider()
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
  expect(refused).toMatchObject({ speech: { success: false }, summary: { code: 'llm_key_refused' } })
  expect(JSON.stringify(refused) + logsOf(app)).not.toMatch(/relay-\w+-secret/)
})
