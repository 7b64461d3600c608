import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, control, launchApp, root } from '../support/launch.ts'
import { dataOf, saveMeeting, signUp } from '../support/seed.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

const SOON = { timeout: 40_000, interval: 50 }
const folder = mkdtempSync(join(tmpdir(), 'tavrine-colleague-'))
let sound: VirtualSound
let services: ChildProcess
let base: string
let env: Record<string, string>
let ada: App
let ben: App

beforeAll(async () => {
  sound = await VirtualSound.start()
  env = { ...sound.env, TAVRINE_HOSTS: join(folder, 'hosts.json') }
  const data = ['--data', join(folder, 'local-services')]
  services = spawn(process.execPath, [join(root, 'local-services', 'main.ts'), ...data, '--control'])
  const hosts = String(await once(services.stdout!, 'data'))
  writeFileSync(join(folder, 'hosts.json'), hosts)
  base = JSON.parse(hosts).webBase
  ;[ada, ben] = await Promise.all([launchApp({ env }), launchApp({ env })])
  for (const [app, email] of [
    [ada, 'ada@example.com'],
    [ben, 'ben@example.com'],
  ] as const) {
    await signUp(app.page, email)
    await promisify(execFile)(
      process.execPath,
      [join(root, 'scripts', 'sample-company.ts'), email, 'member'],
      { env: { ...process.env, PELLWYN_USERDATA_DIR: folder } },
    )
    await app.page.evaluate(() => pellwyn.company.me(true))
    await app.page.reload()
    await app.page.getByTestId('sidebar-company').waitFor()
  }
  expect(await ada.page.evaluate(() => pellwyn.company.setMyDefault('participants'))).toMatchObject({
    ok: true,
  })
}, 120_000)

afterAll(async () => {
  await Promise.all([ada?.discard(), ben?.discard()])
  services?.kill()
  await sound?.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
})

/** "no_key" says that the colleague may open it: the local services can't read an uploaded meeting. */
const opened = (id: string) =>
  ben.page.evaluate(async id => {
    const result = await pellwyn.company.meeting(id)
    return result.ok ? 'open' : result.error
  }, id)

async function kill(app: App) {
  const ended = once(app.process, 'exit')
  app.process.kill('SIGKILL')
  await ended
  await app.browser.close().catch(() => {})
}

const lines: Array<[string, string]> = [
  ['Me', 'We pay them less from June. Nobody else may know that yet, not even the team.'],
]

const ways: Record<string, () => Promise<string>> = {
  'from a link': async () => {
    const id = await saveMeeting(ben.page, 'Sent by Ben', 0, lines)
    const { url } = dataOf(await ben.page.evaluate(id => pellwyn.share.create(id), id))
    return dataOf(await ada.page.evaluate(url => pellwyn.share.import(url), url)).meetingId
  },
  recorded: async () => {
    await startRecording()
    const id = await ada.page.evaluate(() => __meetingStore.getState().meetingId ?? '')
    await ada.page.getByRole('button', { name: 'Who can open: Private' }).waitFor()
    await ada.page.getByRole('button', { name: /^Stop/ }).click()
    return id
  },
}

async function startRecording() {
  await ada.page.evaluate(async () => {
    const me = await pellwyn.company.me()
    if (me.enterprise) localStorage.setItem(`tavrine.accessPrompt.v1.${me.userId}`, '3')
  })
  await ada.page.getByTestId('sidebar-meetings').click()
  await ada.page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  await ada.page.getByRole('button', { name: /^Stop/ }).waitFor()
}

test.each(Object.keys(ways))(
  'a colleague cannot open a meeting that was %s by a member whose default is Private',
  async way => {
    await control(base, 'faults', { path: '/api/enterprise/meetings/:id/visibility', status: 503 })
    const id = await ways[way]!()
    // uploaded, and the choice can't have been sent
    await vi.waitFor(async () => expect(await opened(id)).toBe('no_key'), SOON)
    await kill(ada)
    await control(base, 'faults', undefined, 'DELETE')
    ada = await launchApp({ profile: ada.profile, env })
    await vi.waitFor(async () => expect(await opened(id)).toBe('restricted'), SOON)
    await vi.waitFor(
      () => expect(readFileSync(join(ada.profile, 'pending-visibility.json'), 'utf8')).toBe('{}'),
      SOON,
    )
    await ada.page.getByTestId('sidebar-company').waitFor()
    await ada.page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), id)
    await ada.page.getByRole('button', { name: 'Private', exact: true }).waitFor()
  },
  120_000,
)
