import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { MeetingData } from '../../common/meeting.ts'
import { languageModelRoutes } from '../../local-services/language-model/routes.ts'
import { Router } from '../../local-services/router.ts'
import { backendWith } from '../../tests/support/backend.ts'
import type { Handle } from '../basics/requests.ts'
import { serviceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import { defaultSettings } from '../settings/settings-store.ts'
import { LlmGateway } from './llm-gateway.ts'
import { SummaryGenerator } from './summary-generator.ts'
import { cleanTitle, formatTranscriptForLLM, summaryIn, summaryPrompt } from './summary-prompt.ts'
import { registerSummaryHandlers } from './summary-requests.ts'

const PLACEHOLDER = '# Meeting Summary\n\n_Generating summary..._\n'

let service: Router
let base: string
beforeAll(async () => {
  service = new Router(languageModelRoutes(true, { model: null }, { accountOf: () => 'anybody' }), [], true)
  base = `http://127.0.0.1:${await service.listen(0)}`
})
afterAll(() => service.close())

let meeting: MeetingData
beforeEach(() => {
  const lines: Array<[number, string]> = [
    [1, "So, let's talk about the budget for the spring launch."],
    [0, 'We decided to print fewer posters because the sponsors prefer online ads.'],
    [1, "I'll send the new order to the printer by Friday."],
  ]
  meeting = {
    metadata: {
      meeting_id: 'm1',
      title: "So, let's talk about the budget",
      date: '2026-03-02T09:00:00.000Z',
      duration_seconds: 400,
      languages_detected: ['en'],
      speakers: [
        { id: 0, label: 'Me' },
        { id: 1, label: 'Ana' },
      ],
    },
    utterances: lines.map(([speaker_id, text], i) => ({ speaker_id, text, start: i * 10, end: i * 10 + 9 })),
    summary: PLACEHOLDER,
    notes: null,
    audio_path: null,
    video_path: null,
  } as unknown as MeetingData
})

function start() {
  const library = {
    getMeetingData: async (id: string) => (id === 'm1' ? structuredClone(meeting) : null),
    updateSummary: async (_id: string, text: string) => {
      meeting.summary = text
    },
    updateMeetingTitle: async (_id: string, title: string, title_source: 'auto') => {
      Object.assign(meeting.metadata, { title, title_source })
    },
  }
  const settings = defaultSettings('/tmp')
  const summaries = new SummaryGenerator({
    gateway: new LlmGateway({
      endpoints: serviceEndpoints({ llmGateway: `${base}/models` } as ServiceHosts),
      webBase: base,
      settings: { getApiKey: async () => null },
      backend: backendWith(base),
    }),
    settings: { get: key => settings[key] },
    library,
    selfNameProvider: () => 'Mia',
  })
  const effects = { track: vi.fn() }
  const handle = vi.fn()
  registerSummaryHandlers(handle as Handle, { summaries, library, ...effects })
  const requests: Record<'generate' | 'regenerate' | 'title', (id: string) => Promise<string | null>> =
    handle.mock.calls[0]![1]
  return { ...requests, ...effects }
}

async function script(reply: object): Promise<void> {
  await fetch(`${base}/control/model-replies`, { method: 'POST', body: JSON.stringify(reply) })
}

test('a saved meeting gets its summary and a title made from what was said', async () => {
  const { generate, track } = start()
  const text = await generate('m1')
  expect(meeting.summary).toBe(text)
  expect(text).toMatch(/^# Meeting Summary\n\n## TL;DR\n/)
  expect(text).toContain('## Key Decisions\n- **We decided to print fewer posters**')
  expect(text).toMatch(/- \[ \] \*\*Send the new order to the printer\*\* — .* — Owner: Ana — Due: Friday/)
  expect(meeting.metadata).toMatchObject({ title: 'Budget for the spring launch', title_source: 'auto' })
  expect(track).toHaveBeenCalledWith('Summary Generated', { properties: { source: 'desktop' } })
})

test.each([
  [{}, 'Me: We decided'],
  [{ in_person: true }, 'Speaker 1: We decided'],
])('an unnamed speaker 0 is the user at their own microphone: %j', async (facts, line) => {
  const { generate } = start()
  Object.assign(meeting.metadata, facts, { speakers: [{ id: 0, label: 'Speaker 1' }] })
  await generate('m1')
  const asked = service.requests.findLast(({ body }) => body.includes('transcript to summarize'))
  expect(asked?.body).toContain(line)
})

test("the user's own title stays, also when it was typed while the model thought", async () => {
  const { generate, title } = start()
  meeting.metadata.title_source = 'user'
  await generate('m1')
  expect(await title('m1')).toBeNull()
  expect(meeting.metadata.title).toBe("So, let's talk about the budget")

  meeting.metadata.title_source = 'auto'
  service.faults.push({ path: '/api/llm/chat', delayMs: 100, times: 1 })
  const made = title('m1')
  Object.assign(meeting.metadata, { title: 'Posters', title_source: 'user' })
  expect(await made).toBeNull()
  expect(meeting.metadata.title).toBe('Posters')
})

test('a blank reply is asked for once more without thinking; two leave the file as it was', async () => {
  const { regenerate, track } = start()
  await script({ for: 'summary', text: ' \n' })
  await script({ for: 'summary', text: '' })
  await expect(regenerate('m1')).rejects.toThrow('No summary content in LLM response')
  expect(meeting.summary).toBe(PLACEHOLDER)
  const attempts = service.requests.filter(({ path }) => path === '/api/llm/chat').slice(-2)
  expect(attempts.map(({ body }) => JSON.parse(body).reasoning)).toEqual([
    { effort: 'high' },
    { enabled: false },
  ])

  await script({ for: 'summary', text: '' })
  await regenerate('m1')
  expect(meeting.summary).toContain('## TL;DR')
  expect(track).not.toHaveBeenCalled()
})

test('a summary survives a failed title; a failed summary tells why and changes nothing', async () => {
  const { generate, regenerate } = start()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await script({ for: 'title', status: 500 })
  await generate('m1')
  expect(meeting.summary).toContain('## TL;DR')
  expect(meeting.metadata.title_source).toBeUndefined()

  const before = structuredClone(meeting)
  await script({ for: 'summary', status: 429, text: 'busy' })
  await expect(regenerate('m1')).rejects.toThrow('LLM API error (429): busy')
  expect(meeting).toEqual(before)
  await expect(generate('gone')).rejects.toThrow('Meeting not found.')
})

test.each([
  ['a slow title', 'title', undefined, 2],
  ['a slow summary', 'summary', undefined, 2],
  ['a title that failed', 'summary', 500, 3],
  ['a slow title that failed', 'title', 500, 3],
])(
  'after a recording the title is asked for once, and again only if it failed: %s',
  async (_, slow, titleStatus, count) => {
    const { generate, title } = start()
    const before = service.requests.length
    if (slow === 'summary') await script({ for: slow, held: true })
    if (slow === 'title' || titleStatus)
      await script({ for: 'title', status: titleStatus, held: slow === 'title' })
    const asked = { title: title('m1'), summary: generate('m1') }
    await (slow === 'title' ? asked.summary : asked.title.catch(() => {}))
    await fetch(`${base}/control/model-replies/release`, { method: 'POST' })
    await Promise.allSettled(Object.values(asked))
    expect(meeting.metadata.title).toBe('Budget for the spring launch')
    const sent = service.requests.slice(before).filter(({ path }) => path === '/api/llm/chat')
    expect(sent).toHaveLength(count)
  },
)

test('half a summary or title is asked for again, and never stored', async () => {
  const { generate, regenerate } = start()
  const cut = { text: 'The team decided not to', finish: 'length' }
  await script({ for: 'summary', ...cut })
  await script({ for: 'title', text: 'May Opening and', finish: 'length' })
  const text = await generate('m1')
  expect(text).toContain('## TL;DR')
  expect(meeting.metadata.title).toBe('Budget for the spring launch')

  for (const _ of [1, 2]) await script({ for: 'summary', ...cut })
  await expect(regenerate('m1')).rejects.toMatchObject({ code: 'llm_incomplete' })
  await script({ for: 'summary', error: { code: 402, message: 'Insufficient credits' } })
  await expect(regenerate('m1')).rejects.toMatchObject({ code: 'llm_no_credit' })
  expect(meeting.summary).toBe(text)
})

test('a meeting without final lines keeps its placeholder and title and asks nobody', async () => {
  for (const line of meeting.utterances) line.is_final = false
  const before = structuredClone(meeting)
  const asked = service.requests.length
  expect(await start().generate('m1')).toContain('No transcript content available to summarize.')
  expect(meeting).toEqual(before)
  expect(service.requests).toHaveLength(asked)
})

test.each([
  [299, 4, 4],
  [300, 12, 5],
  [1799, 12, 29],
  [1800, 25, 30],
])('%i seconds allow %i bullets', (durationSeconds, bullets, minutes) => {
  const speakers = [
    { id: 0, label: 'Me' },
    { id: 1, label: 'Ana' },
  ]
  const transcriptText = formatTranscriptForLLM(
    [
      { speaker_id: 0, text: 'Hello', start: 6185.4, end: 6186 },
      { speaker_id: 7, text: 'Hi', start: 6187, end: 6188 },
    ],
    speakers,
  )
  const prompt = summaryPrompt({
    title: 'Launch',
    dateText: 'today',
    durationSeconds,
    languages: ['en'],
    transcriptText,
    selfName: 'Mia',
    speakers,
  })
  expect(prompt.system).toContain(
    `LENGTH: at most ${bullets} bullets in the whole summary for this ${minutes} minute recording.`,
  )
  expect(prompt.user).toContain(
    '\nSpeakers: Me (Mia), Ana\n\n---\n[103:05] Me: Hello\n[103:07] Speaker 7: Hi\n---',
  )
})

test.each([
  ['Here is the summary:\n\n```markdown\n# Meeting Summary\n\n## TL;DR\nWe ship.\n```\nAnything else?', true],
  ['```\n# Meeting Summary\n\n## TL;DR\nWe ship.\n```', true],
  ['# Meeting Summary\n\n## TL;DR\nWe ship.\n', true],
  ["I'm sorry, but I can't help with that.", false],
])('the summary in %j', (reply, isSummary) => {
  expect(summaryIn(reply)).toBe(isSummary ? '# Meeting Summary\n\n## TL;DR\nWe ship.' : '')
})

test('what the user asked for may have any form', () => {
  expect(summaryIn('We ship.\n\n## More\n')).toBe('We ship.\n\n## More')
  const diary = "I can't make the launch, so Ben takes my talk.\n\n- He gets the slides on Friday"
  expect(summaryIn(diary)).toBe(diary)
})

const long = `${'a'.repeat(52)} ${'b'.repeat(42)}`
test.each([
  ['\n Meeting Title: “Budget  for spring”.\nMore', 'Budget for spring'],
  ['title - "Launch."', 'Launch'],
  ['予算会議。', '予算会議'],
  ['Titles we like', 'Titles we like'],
  ["Here's a title:\n\n**Budget for spring**", 'Budget for spring'],
  ['2. Quartalsplanung', '2. Quartalsplanung'],
  ['# 2. Quartalsplanung', '2. Quartalsplanung'],
  ['Title: **2. Quartalsplanung**', '2. Quartalsplanung'],
  ['1. Budget for spring\n2. Spring budget', 'Budget for spring'],
  ['## 1. Budget for spring\n## 2. Spring budget', 'Budget for spring'],
  ["I'm sorry, but I can't do that.", null],
  ['x', null],
  ['...', null],
  ['', null],
  [null, null],
  [long, 'a'.repeat(52)],
  ['c'.repeat(95), 'c'.repeat(80)],
])('the title in %j is %j', (reply, title) => {
  expect(cleanTitle(reply)).toBe(title)
})
