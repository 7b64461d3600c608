/*
 * Runs two copies of the app, Ada's and Ben's, as members of one company on shared local services,
 * and checks from Ben's side which of Ada's meetings he could open. The table of ways creates
 * meetings by different routes, and opened turns Ben's attempt into a word that can be compared.
 * Faults set on the services hold back the sending of access choices until a test lifts them. The
 * tests share both accounts, and Ada's default changes along the way, so their order matters.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { fakeFileDialog } from '../support/file-dialog.ts'
import { type App, control, launchApp, root } from '../support/launch.ts'
import { dataOf, saveMeeting, signUp } from '../support/seed.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

/**
 * While this fault is set, no choice of who may open a meeting gets through to the services.
 */
const NO_CHOICES = { path: '/api/enterprise/meetings/:id/visibility', status: 503 }
/**
 * Passed to vi.waitFor, which repeats a check every 50 ms for up to 40 seconds until it stops
 * throwing.
 */
const SOON = { timeout: 40_000, interval: 50 }
const folder = mkdtempSync(join(tmpdir(), 'tavrine-colleague-'))
const dialog = fakeFileDialog()
let sound: VirtualSound
let services: ChildProcess
let base: string
let env: Record<string, string>
let ada: App
let ben: App
/** Ada's, from before she joined. */
let alone: string

beforeAll(async () => {
  sound = await VirtualSound.start()
  env = { ...sound.env, ...dialog.env, TAVRINE_HOSTS: join(folder, 'hosts.json') }
  const data = ['--data', join(folder, 'local-services')]
  services = spawn(process.execPath, [join(root, 'local-services', 'main.ts'), ...data, '--control'])
  // The first thing the services print is their addresses as JSON. These go into the file named by
  // TAVRINE_HOSTS, which has to exist before either app is launched.
  const hosts = String(await once(services.stdout!, 'data'))
  writeFileSync(join(folder, 'hosts.json'), hosts)
  base = JSON.parse(hosts).webBase
  ;[ada, ben] = await Promise.all([launchApp({ env }), launchApp({ env })])
  // One account after the other. Ada's meeting "My lawyer" is saved between her sign-up and the
  // script that makes her a member, so it dates from before she joined.
  for (const [app, email] of [
    [ada, 'ada@example.com'],
    [ben, 'ben@example.com'],
  ] as const) {
    await signUp(app.page, email)
    if (app === ada) alone = await saveMeeting(app.page, 'My lawyer', 0, lines)
    await promisify(execFile)(
      process.execPath,
      [join(root, 'scripts', 'sample-company.ts'), email, 'member'],
      { env: { ...process.env, PELLWYN_USERDATA_DIR: folder } },
    )
    // Acts as if the user had come back to the window. The company entry in the sidebar then shows
    // that the app knows of the membership.
    await app.page.evaluate(() => window.dispatchEvent(new Event('focus')))
    await app.page.getByTestId('sidebar-company').waitFor()
  }
  // "participants" is the value behind the choice that the screen calls Private.
  expect(await ada.page.evaluate(() => pellwyn.company.setMyDefault('participants'))).toMatchObject({
    ok: true,
  })
})

afterAll(async () => {
  // The question marks matter when the setup failed halfway and some of these were not created.
  // The folder is removed last, since the services keep their data in it.
  await Promise.all([ada?.discard(), ben?.discard()])
  services?.kill()
  await sound?.close()
  dialog.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
})

/** "no_key" says that the colleague may open it: the local services can't read an uploaded meeting. */
const opened = (id: string) =>
  ben.page.evaluate(async id => {
    // The words tell the outcomes apart: "restricted" means that access is refused, "not_found"
    // that the meeting is gone for Ben, and "protected" that zero-access encryption is on.
    const result = await pellwyn.company.meeting(id)
    return result.ok ? 'open' : result.error
  }, id)

async function kill() {
  // Listening starts before the signal so that the exit can't be missed. Closing the browser
  // connection may fail now that the process is gone. Until startAgain runs, ada stands for a dead
  // app whose profile is still needed.
  const ended = once(ada.process, 'exit')
  ada.process.kill('SIGKILL')
  await ended
  await ada.browser.close().catch(() => {})
}

async function startAgain() {
  ada = await launchApp({ profile: ada.profile, env })
  await ada.page.getByTestId('sidebar-company').waitFor()
}

const SECRET = 'We pay them less from June. Nobody else may know that yet, not even the team.'
const lines: Array<[string, string]> = [['Me', SECRET]]
/**
 * Names match in part, and the last match on the page is taken, so a button that occurs more than
 * once doesn't stop the click.
 */
const button = (name: string | RegExp) => ada.page.getByRole('button', { name }).last()
const listed = async () => dataOf(await ada.page.evaluate(() => pellwyn.files.getMeetingsList()))

/**
 * Each entry makes one meeting in Ada's account and returns its id. They run in the order written,
 * and the last test uses some of them again by name.
 */
const ways: Record<string, () => Promise<string>> = {
  'recovered after a crash': async () => {
    // The app is killed without stopping the recording, so the meeting exists afterwards only if
    // the new start recovers it.
    const id = await startRecording()
    await sound.say({ from: 'microphone', voice: 'slt', text: SECRET })
    await kill()
    await startAgain()
    return id
  },
  'recorded past a sign-out': async () => {
    const id = await startRecording()
    // The choice has to be on the screen before the sign-out, because the recording is stopped
    // when no account is signed in any more. Signing in again brings the meeting back under Ada's
    // account.
    await button('Who can open: Private').waitFor()
    await ada.page.evaluate(() => pellwyn.auth.signOut())
    await button(/^Stop/).click()
    await ada.page.getByRole('textbox', { name: 'Email' }).waitFor()
    dataOf(await ada.page.evaluate(() => pellwyn.auth.signIn('ada@example.com', 'a long password')))
    return id
  },
  'from a link': async () => {
    // Ben shares a meeting of his own. The id returned comes from Ada's import, so the check is
    // about the meeting she received.
    const id = await saveMeeting(ben.page, 'Sent by Ben', 0, lines)
    const { url } = dataOf(await ben.page.evaluate(id => pellwyn.share.create(id), id))
    return dataOf(await ada.page.evaluate(url => pellwyn.share.import(url), url)).meetingId
  },
  merged: async () => {
    const parts = [
      await saveMeeting(ada.page, 'Morning', 0, lines),
      await saveMeeting(ada.page, 'Evening', 0, lines),
    ]
    // Takes a new id, the metadata and lines of the first part, and a list of the parts, then
    // deletes these. One part's lines are enough, since the test is about access and not about the
    // text.
    return ada.page.evaluate(async merged_from => {
      const [id, part] = await Promise.all([
        pellwyn.files.generateMeetingId(),
        pellwyn.files.getMeetingData(merged_from[0] ?? ''),
      ])
      if (!id.success || !part.success || !part.data) throw new Error('no part')
      const { metadata, utterances } = part.data
      const merged = { ...metadata, meeting_id: id.data, merged_from }
      await pellwyn.files.createMergedMeeting(id.data, merged, utterances)
      for (const part of merged_from) await pellwyn.files.deleteMeeting(part)
      return id.data
    }, parts)
  },
  'restored from the trash': async () => {
    const id = await saveMeeting(ada.page, 'Deleted elsewhere', 0, lines)
    // The other device can receive the meeting only after it has been uploaded, which "no_key"
    // proves.
    await vi.waitFor(async () => expect(await opened(id)).toBe('no_key'), SOON)
    // A third app signed in as Ada plays her other device. It is discarded even when a step fails.
    const other = await launchApp({ env })
    try {
      dataOf(await other.page.evaluate(() => pellwyn.auth.signIn('ada@example.com', 'a long password')))
      const has = () => other.page.evaluate(id => pellwyn.files.getMeetingData(id), id)
      await vi.waitFor(async () => expect(dataOf(await has())).toBeTruthy(), SOON)
      dataOf(await other.page.evaluate(id => pellwyn.files.deleteMeeting(id), id))
      const trashed = async () => {
        await ada.page.evaluate(() => pellwyn.sync.pullNow())
        return dataOf(await ada.page.evaluate(() => pellwyn.trash.list())).map(item => item.id)
      }
      await vi.waitFor(async () => expect(await trashed()).toContain(id), SOON)
      // While the meeting is in the trash Ben can't find it at all, so what he gets after the
      // restore is decided anew.
      expect(await opened(id)).toBe('not_found')
    } finally {
      await other.discard()
    }
    dataOf(await ada.page.evaluate(id => pellwyn.trash.restore(id), id))
    return id
  },
  // the last one: its summary is never finished
  imported: async () => {
    const file = join(dialog.folder, 'salaries.wav')
    await promisify(execFile)('flite', ['-voice', 'slt', '-t', SECRET, '-o', file])
    dialog.choose(file)
    await control(base, 'faults', { path: '/api/llm/chat', silent: true })
    // Importing gives no id back, so the new meeting is found as the one that wasn't listed
    // before.
    const before = new Set((await listed()).map(({ id }) => id))
    await button('Import meeting').click()
    await button('Start import').click()
    const imported = async () => (await listed()).find(({ id }) => !before.has(id))?.id
    await vi.waitFor(async () => expect(await imported()).toBeTruthy(), SOON)
    return (await imported()) ?? ''
  },
}

async function startRecording(): Promise<string> {
  await ada.page.evaluate(async () => {
    const me = await pellwyn.company.me()
    if (me.enterprise) localStorage.setItem(`tavrine.accessPrompt.v1.${me.userId}`, '3')
  })
  await ada.page.getByTestId('sidebar-meetings').click()
  await ada.page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  // The button shows that the recording is running, so the store knows the meeting's id by then.
  await button(/^Stop/).waitFor()
  return ada.page.evaluate(() => __meetingStore.getState().meetingId ?? '')
}

test('joining opens nothing that was recorded before', async () => {
  const access = () => ada.page.evaluate(id => pellwyn.company.visibility(id), alone)
  // isDefault is false because the old meeting has a choice of its own, so changing the default
  // later can't open it.
  await vi.waitFor(
    async () =>
      expect(await access()).toMatchObject({ data: { visibility: 'participants', isDefault: false } }),
    SOON,
  )
  await vi.waitFor(async () => expect(await opened(alone)).toBe('restricted'), SOON)
})

test('a colleague can open no meeting of a member whose default is Private, however it came to be', async () => {
  // Set before any meeting is made, so each is uploaded while its access choice has to wait.
  await control(base, 'faults', NO_CHOICES)
  const ids: Record<string, string> = {}
  for (const [way, make] of Object.entries(ways)) ids[way] = await make()
  // Keeps the names of the ways, so a failure shows which route left a meeting open, as in {
  // merged: 'no_key' }.
  const openedAll = async () =>
    Object.fromEntries(
      await Promise.all(Object.entries(ids).map(async ([way, id]) => [way, await opened(id)])),
    )
  const all = (answer: string) => Object.fromEntries(Object.keys(ways).map(way => [way, answer]))
  // uploaded, and the choices can't have been sent
  await vi.waitFor(async () => expect(await openedAll()).toEqual(all('no_key')), SOON)
  // Ada's app dies before the fault is lifted. The waiting choices can therefore reach the
  // services only if they were kept on disk and are sent after the restart.
  await kill()
  await control(base, 'faults', undefined, 'DELETE')
  await startAgain()
  await vi.waitFor(async () => expect(await openedAll()).toEqual(all('restricted')), SOON)
  // The keys of this file are the ids of meetings whose choice is still to be sent. Ids from
  // elsewhere are left out of the comparison.
  const waiting = () =>
    Object.keys(JSON.parse(readFileSync(join(ada.profile, 'pending-visibility.json'), 'utf8')))
  await vi.waitFor(() => expect(waiting().filter(id => Object.values(ids).includes(id))).toEqual([]), SOON)
  await ada.page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), ids.imported ?? '')
  await ada.page.getByRole('button', { name: 'Private', exact: true }).waitFor()
}, 240_000)

test('"Private" on the screen holds for every new meeting, and zero-access encryption leaves nothing open', async () => {
  const ids: Record<string, string> = {}
  const openedAll = async () =>
    Object.fromEntries(
      await Promise.all(Object.entries(ids).map(async ([way, id]) => [way, await opened(id)])),
    )
  // With "team" as the default Ben gets past the access check, so the shared meeting answers
  // "no_key" and serves as the contrast to the private ones.
  await ada.page.evaluate(() => pellwyn.company.setMyDefault('team'))
  ids.shared = await saveMeeting(ada.page, 'For the team', 0, lines)
  await vi.waitFor(async () => expect(await openedAll()).toEqual({ shared: 'no_key' }), SOON)

  await ada.page.getByTestId('sidebar-meetings').click()
  await button('Who can open: My team').click()
  await ada.page.getByRole('dialog').getByLabel('Private').check()
  // Unticked, so the default stays "team" and Private holds just as the choice on the screen. Each
  // meeting made from here on must follow the screen and not the default.
  await ada.page.getByRole('dialog').getByLabel('Remember this as my default').uncheck()
  await button('Save').click()
  await button('Who can open: Private').waitFor()
  ids.recorded = await startRecording()
  await button(/^Stop/).click()
  for (const way of ['merged', 'from a link', 'imported']) ids[way] = (await ways[way]?.()) ?? ''
  // Says "restricted" for all of them, the shared one included. That is overridden in the next
  // check and holds in full at the end of the test.
  const closed = Object.fromEntries(Object.keys(ids).map(way => [way, 'restricted']))
  await vi.waitFor(async () => expect(await openedAll()).toEqual({ ...closed, shared: 'no_key' }), SOON)

  dataOf(await ada.page.evaluate(() => pellwyn.e2ee.optInPrepare()))
  expect(dataOf(await ada.page.evaluate(() => pellwyn.e2ee.optInComplete()))).toMatchObject({ ok: true })
  expect(await opened(ids.shared)).toBe('protected')
  const optOut = async () => dataOf(await ada.page.evaluate(() => pellwyn.e2ee.optOut()))
  await control(base, 'faults', NO_CHOICES)
  // Leaving encryption must fail as long as the access choices can't be stored, and the meetings
  // must stay protected meanwhile.
  expect(await optOut()).toMatchObject({ ok: false })
  expect(await opened(ids.shared)).toBe('protected')
  await control(base, 'faults', undefined, 'DELETE')
  expect(await optOut()).toMatchObject({ ok: true })
  // After a successful opt-out even the meeting once shared with the team is closed to Ben.
  expect(await openedAll()).toEqual(closed)
}, 240_000)
