/*
 * Two application profiles run against one local backend, and the tests check what syncing,
 * sharing and deleting in one of them does to the other. `beforeAll` starts the backend, writes
 * the addresses it prints to the hosts file and launches both apps with that file. The tests build
 * on each other and have to run in order: the first creates the account, the meeting `m1` and the
 * budget meeting, and later ones reuse `budgetId`, `link` and the contacts. Changes that must
 * travel between profiles are awaited through `onceSynced`, which syncs both until a check stops
 * throwing.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, control, launchApp, root } from '../support/launch.ts'
import { dataOf, editVault, saveMeeting } from '../support/seed.ts'

/**
 * Both globals exist in the app's page, not in this process, so they can be used only inside
 * callbacks handed to `page.evaluate`.
 */
declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

const PASSWORD = 'a long password'
const TITLE = 'Quokka launch'
const SOON = { timeout: 30_000, interval: 200 }
const folder = mkdtempSync(join(tmpdir(), 'tavrine-two-'))
/**
 * Both apps get the same path. The file itself has to exist before they launch, which `beforeAll`
 * takes care of.
 */
const env = { TAVRINE_HOSTS: join(folder, 'hosts.json') }
let services: ChildProcess
let base: string
let first: App
let second: App
let link: string
let budgetId: string

beforeAll(async () => {
  const child = spawn(process.execPath, [
    join(root, 'local-services', 'main.ts'),
    '--data',
    join(folder, 'data'),
    '--control',
  ])
  services = child
  // The first chunk on stdout has to hold the whole JSON, because it is saved as the hosts file
  // and parsed right after.
  const hosts = String(await once(child.stdout, 'data'))
  writeFileSync(env.TAVRINE_HOSTS, hosts)
  base = JSON.parse(hosts).webBase
  ;[first, second] = await Promise.all([launchApp({ env }), launchApp({ env })])
})

afterAll(async () => {
  // The apps go before the backend they talk to, and the folder goes last because the backend
  // keeps its data in it.
  await Promise.all([first.discard(), second.discard()])
  services.kill()
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
})

/**
 * The id is handed over as an argument because the callback runs in the page, where variables of
 * this process do not exist.
 */
const meetingOn = async (app: App, id = 'm1') =>
  dataOf(await app.page.evaluate(id => pellwyn.files.getMeetingData(id), id))

const contactsOn = async (app: App) => dataOf(await app.page.evaluate(() => pellwyn.vault.get())).entities

/** Lets both profiles sync until the check passes. */
const onceSynced = (check: () => Promise<unknown>) =>
  vi.waitFor(async () => {
    // A sync that merely reports failure does not end the round, since the results are not looked
    // at. What one round leaves undone gets another chance 200 ms later, for up to 30 seconds.
    for (const { page } of [first, second])
      await page.evaluate(() => Promise.all([pellwyn.sync.pullNow(), pellwyn.memory.syncNow()]))
    await check()
  }, SOON)

function promisesOn({ profile }: App) {
  // The database is read from disk, past the app, so the count shows what the profile really
  // stores. `using` closes it when the function returns, which matters because the check may run
  // many times.
  const file = readdirSync(profile).find(name => /^memory-.*\.sqlite$/.test(name)) ?? ''
  using db = new DatabaseSync(join(profile, file), { readOnly: true })
  return db.prepare(`SELECT id FROM items WHERE statement LIKE '%budget%'`).all()
}

/** A second of silence that a browser can play. */
function wav(): number[] {
  const header = Buffer.from(
    '52494646643e000057415645666d74201000000001000100401f0000803e00000200100064617461803e0000',
    'hex',
  )
  // A plain array of numbers can be passed to `page.evaluate`; the page turns it back into a
  // `Uint8Array` before saving.
  return [...header, ...Buffer.alloc(16_000)]
}

test('in end-to-end mode a second profile gets the meeting, its recording and the memory', async () => {
  // End-to-end mode is switched on before any content is saved. The later search through the
  // backend's files depends on that order, as it expects no readable word from these meetings.
  dataOf(await first.page.evaluate(password => pellwyn.auth.signUp('ada@example.com', password), PASSWORD))
  dataOf(await first.page.evaluate(() => pellwyn.e2ee.optInPrepare()))
  expect(dataOf(await first.page.evaluate(() => pellwyn.e2ee.optInComplete()))).toEqual({
    ok: true,
    mode: 'e2ee',
  })
  const metadata = {
    ...{ meeting_id: 'm1', title: TITLE, title_source: 'user' as const, date: '2026-12-21T14:00:00.000Z' },
    ...{ duration_seconds: 1, languages_detected: ['en'] },
    speakers: [
      { id: 0, label: 'Me' },
      { id: 1, label: 'Quokka Jones' },
    ],
  }
  // The markup in the second line must stay text. The test with the browser looks for it literally
  // on the shared page.
  const lines = [
    { speaker_id: 0, text: 'The quokka launch moves to May.', start: 0, end: 0.5 },
    { speaker_id: 1, text: '<img src=x onerror="document.title=1"> Fine.', start: 0.5, end: 1 },
  ]
  dataOf(
    await first.page.evaluate(
      ([metadata, lines, sound]) => pellwyn.files.saveMeeting('m1', metadata, lines, Uint8Array.from(sound)),
      [metadata, lines, wav()] as const,
    ),
  )
  dataOf(
    await first.page.evaluate(() =>
      pellwyn.vault.applyEdit([{ op: 'setProfile', profile: { name: 'Ada Quokka' } }]),
    ),
  )
  // The sentence about the budget is the one `promisesOn` counts later on.
  budgetId = await saveMeeting(first.page, 'Money', 0, [
    ['Zora Hidden', 'We have a long agenda today, and many things to talk about with everybody in the room.'],
    ['Me', 'I will send the budget by Friday. That is the most important thing for the next quarter.'],
    ['Zora Hidden', 'Good, thanks a lot for the meeting, talk to you again next week about what remains.'],
  ])
  // The two contacts have different fates: the wombat reaches the second profile and is deleted
  // for good in a later test, while Zora is archived although she still speaks in the budget
  // meeting.
  await editVault(first.page, [
    { op: 'upsertEntity', kind: 'person', name: 'Erased Wombat', attributes: { role: 'Spy' } },
    { op: 'upsertEntity', kind: 'person', name: 'Zora Hidden' },
    { op: 'setEntityArchived', entity: 'person:zora-hidden', archived: true },
  ])
  // The second profile signs in only after the budget meeting is marked as synced and the memory
  // has nothing pending, so what it shows must have come through the backend.
  await vi.waitFor(async () => {
    expect((await meetingOn(first, budgetId))?.metadata.synced_at).toBeDefined()
    expect(dataOf(await first.page.evaluate(() => pellwyn.memory.syncNow()))).toMatchObject({ pending: 0 })
  }, SOON)

  dataOf(await second.page.evaluate(password => pellwyn.auth.signIn('ada@example.com', password), PASSWORD))
  // Without this wait, the check on contacts below could pass before the backfill had its chance
  // to bring Zora back from the transcript.
  await vi.waitFor(() => expect(second.output).toContain('speaker backfill complete'), SOON)
  await onceSynced(async () => {
    expect((await meetingOn(second))?.audio_path).toMatch(/audio\.wav$/)
    expect(dataOf(await second.page.evaluate(() => pellwyn.vault.get())).profile?.name).toBe('Ada Quokka')
  })
  await second.page.getByText(TITLE).first().waitFor()
  // Zora must be missing here: neither the synced vault nor her lines in the meeting may make her
  // a contact of this profile.
  expect(Object.keys(await contactsOn(second)).filter(id => /zora|wombat/.test(id))).toEqual([
    'person:erased-wombat',
  ])
})

test('an edit from the other profile shows in the open chat and is found by the search', async () => {
  // The meeting is opened before the other profile edits it, so the new message has to reach a
  // chat that is already on screen.
  await second.page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), budgetId)
  await second.page.getByRole('complementary', { name: 'Chat' }).getByRole('button').click()
  // The edit starts from the first profile's copy once that has its summary. `updateTranscript`
  // takes the complete list of lines, so the old ones are passed along with the new one.
  await onceSynced(async () => expect((await meetingOn(first, budgetId))?.summary).toContain('TL;DR'))
  const { metadata, utterances } = (await meetingOn(first, budgetId))!
  const lines = [...utterances, { speaker_id: 1, text: 'Bring the pangolin.', start: 40, end: 41 }]
  await first.page.evaluate(
    async ([id, lines, speakers]) => {
      await pellwyn.files.updateTranscript(id, lines, speakers)
      await pellwyn.chat.save(id, [{ role: 'user', content: 'Asked elsewhere' }])
    },
    [budgetId, lines, metadata.speakers] as const,
  )
  await onceSynced(async () => {
    const found = dataOf(await second.page.evaluate(() => pellwyn.memory.search({ query: 'pangolin' })))
    expect(JSON.stringify(found)).toContain('Bring the pangolin')
  })
  await second.page.getByText('Asked elsewhere').waitFor()
})

test('a meeting that comes back from the trash is learned again', async () => {
  // Compares how many budget statements each profile stores. The test goes through 1 on both
  // sides, 0 after the deletion and 1 again after the restore.
  const bothKnow = (count: number) =>
    onceSynced(async () => expect([first, second].map(app => promisesOn(app).length)).toEqual([count, count]))
  await bothKnow(1)
  dataOf(await first.page.evaluate(id => pellwyn.files.deleteMeeting(id), budgetId))
  await bothKnow(0)
  // The first profile deletes and the second restores. The restore sits inside the check so that
  // it is tried again if it throws because the deletion has not arrived yet.
  await onceSynced(async () => dataOf(await second.page.evaluate(id => pellwyn.trash.restore(id), budgetId)))
  await bothKnow(1)
})

test('a rebuild reads a meeting again although the backend knows it as done', async () => {
  // Splitting gives one more than the number of matches, so three extractions count as 4. That
  // does no harm, as the value is only compared with an earlier one.
  const extractions = async () =>
    (await (await control(base, 'requests')).text()).split('"extraction"').length
  const before = await extractions()
  dataOf(await second.page.evaluate(() => pellwyn.memory.rebuild({ scope: 'all', dryRun: false })))
  await vi.waitFor(async () => expect(await extractions()).toBeGreaterThan(before), SOON)
})

test('a contact that is deleted for good leaves no trace in the other profile either', async () => {
  const request = {
    entityId: 'person:erased-wombat',
    scope: 'permanent',
    confirmName: 'Erased Wombat',
  } as const
  dataOf(await first.page.evaluate(request => pellwyn.memory.deleteEntity(request), request))
  // Latin-1 maps each byte to one character, so names can be found in binary files too. The
  // pattern is applied to the path relative to the profile, which also covers files inside folders
  // that start that way.
  const filesThatTell = () =>
    readdirSync(second.profile, { recursive: true, encoding: 'utf8' })
      .filter(name => /^(memory|tavrine-vault)/.test(name))
      .filter(name => {
        const path = join(second.profile, name)
        return statSync(path).isFile() && readFileSync(path, 'latin1').includes('Erased Wombat')
      })
  await onceSynced(async () => expect(filesThatTell()).toEqual([]))
})

test('a link that another device has just published can be removed, and one that was only prepared never shows', async () => {
  const { page } = second
  const publish = async (id: string) =>
    dataOf(await first.page.evaluate(id => pellwyn.share.create(id), id)).share_id
  const remove = page.getByRole('button', { name: 'Remove link' })
  const openPanel = async (id: string) => {
    await page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), id)
    await page.getByRole('button', { name: 'Share', exact: true }).click()
  }
  const preparedId = await saveMeeting(page, 'Funds', 0, [['Me', 'That is all for today.']])
  // the first push takes it along
  dataOf(await page.evaluate(id => pellwyn.share.prepare(id), preparedId))
  await onceSynced(async () =>
    expect(dataOf(await first.page.evaluate(id => pellwyn.share.get(id), preparedId))).not.toBeNull(),
  )
  // after a failure it pulls nothing by itself for a while
  await control(base, 'faults', { path: '/backend/rest/v1/meetings', status: 503 })
  // This pull is meant to fail: it puts the second profile into the state where it does not fetch
  // the coming link by itself.
  expect(await page.evaluate(() => pellwyn.sync.pullNow())).toMatchObject({ success: false })
  await control(base, 'faults', undefined, 'DELETE')
  // `\W+` spans the quotes and colon between the field and its value. Seeing the id in the request
  // log proves that the first profile has pushed the link before the panel opens.
  const row = new RegExp(`share_id\\W+${await publish(budgetId)}`)
  await vi.waitFor(async () => expect(await (await control(base, 'requests')).text()).toMatch(row), SOON)
  await openPanel(budgetId)
  await remove.waitFor({ timeout: 10_000 })
  await page.keyboard.press('Escape')

  const shareId = await publish(preparedId)
  // Until now this link was only prepared, and the first profile has just published it. Between
  // the two clicks the panel must not show it as a link, and in the end the service must answer
  // 404 for it.
  await openPanel(preparedId)
  await remove.click()
  expect(await page.getByTestId('share-link').count()).toBe(0)
  await remove.click()
  await vi.waitFor(async () => expect((await fetch(`${base}/api/share/${shareId}`)).status).toBe(404), SOON)
  await page.keyboard.press('Escape')
})

test('whoever leaves the link of another device as it is has no dead one on the clipboard', async () => {
  const { page } = first
  // The pattern covers both labels because the button is used again after a copy, when its name
  // may have changed.
  const copy = page.getByRole('button', { name: /Copy link|Link copied/ })
  const shown = page.getByTestId('share-link')
  await page.evaluate(() => __meetingStore.getState().openMeetingReview('m1', 'home'))
  await page.getByRole('button', { name: 'Share', exact: true }).click()
  await page.getByLabel('Include audio recording').check()
  await copy.click()
  await page.getByText('Link works now.').waitFor()
  await onceSynced(async () =>
    expect(dataOf(await second.page.evaluate(() => pellwyn.share.get('m1')))).not.toBeNull(),
  )
  // Replacing from the second profile kills the link the first one copied. No sync follows, so the
  // first finds out only when its button is used again.
  dataOf(await second.page.evaluate(() => pellwyn.share.create('m1', { replace: true })))

  await copy.click()
  await page.getByText('already has another link').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  // Cancelling must leave neither the earlier, now dead link on the clipboard nor a link in the
  // panel.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('')
  expect(await shown.count()).toBe(0)
  await copy.click()
  await page.getByRole('button', { name: 'Replace link' }).click()
  await shown.waitFor()
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(await shown.innerText())
  await page.keyboard.press('Escape')
})

test('a copied link opens in a browser, with its recording and without running its markup', async () => {
  const { page } = first
  await page.evaluate(() => __meetingStore.getState().openMeetingReview('m1', 'home'))
  await page.getByRole('button', { name: 'Share', exact: true }).click()
  await page.getByLabel('Include audio recording').check()
  await page.getByRole('button', { name: 'Copy link' }).click()
  await page.getByText('Link works now.').waitFor()
  link = await page.getByTestId('share-link').innerText()
  // The key stands after the `#`, a part of the address that browsers do not send to the server.
  // The last two tests take the key and the id from this link.
  expect(link).toMatch(/\/m\/[\w-]{36}\?lang=en#k=[\w-]{43}$/)

  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  try {
    const viewer = await browser.newPage()
    await viewer.goto(link)
    await viewer.locator('#transcript').getByText('<img src=x').waitFor()
    // The duration is not a number until the recording's metadata has loaded, so this waits for a
    // playable file of exactly one second.
    await viewer.waitForFunction(() => document.querySelector('audio')?.duration === 1)
    // The speaker was saved as "Me"; the shared page has to show the name from the profile
    // instead.
    expect(await viewer.locator('article').innerText()).toContain('00:00 Ada Quokka')

    dataOf(await second.page.evaluate(() => pellwyn.auth.signOut()))
    dataOf(await second.page.evaluate(password => pellwyn.auth.signUp('ben@example.com', password), PASSWORD))
    const { meetingId, attribution } = dataOf(
      await second.page.evaluate(link => pellwyn.share.import(link), link),
    )
    expect(attribution).toMatchObject({ self: 0, created: 2 })
    expect(await meetingOn(second, meetingId)).toMatchObject({
      metadata: { title: TITLE },
      audio_path: expect.any(String),
    })
    // The imported meeting has an id of its own, and `m1` of the former account must no longer be
    // readable after the switch.
    expect(await meetingOn(second)).toBeNull()

    await page.getByLabel('Protect with a password').check()
    // Labels match by substring unless `exact` is set, so "Password" would also find "Confirm
    // password".
    for (const label of ['Password', 'Confirm password'])
      await page.getByLabel(label, { exact: true }).fill('open sesame')
    await page.getByRole('button', { name: /Copy link|Link copied/ }).click()
    await page.getByText('Leave the fields empty').waitFor()
    // The address stays the same; reloading it must now ask for the password.
    await viewer.reload()
    await viewer.getByLabel('Password').fill('wrong')
    await viewer.getByRole('button').click()
    await viewer.getByText('That password does not open').waitFor()
    await viewer.getByLabel('Password').fill('open sesame')
    await viewer.getByRole('button').click()
    await viewer.locator('audio').waitFor()
  } finally {
    await browser.close()
  }
})

test("no word and no share key is in the backend's files or in a request of the sync", async () => {
  const key = link.split('#k=')[1] ?? ''
  const requests = (await (await control(base, 'requests')).json()) as Array<{ path: string }>
  // summaries and the memory are written by a language model, which has to read the words
  const sent = JSON.stringify(requests.filter(({ path }) => !path.startsWith('/api/llm/')))
  const files = readdirSync(join(folder, 'data'), { recursive: true, withFileTypes: true }).filter(entry =>
    entry.isFile(),
  )
  const stored = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1')).join()
  // Shows that the log does hold memory pushes, so the missing words below are not due to an empty
  // log.
  expect(sent).toContain('memory_push')
  for (const text of [sent, stored])
    expect([/quokka/i.test(text), text.includes(key)]).toEqual([false, false])
})

test('deleting the meeting while offline revokes its link after a restart', async () => {
  const envelope = () =>
    fetch(`${base}/api/share/${/\/m\/([\w-]+)/.exec(link)?.[1]}`).then(({ status }) => status)
  // With both paths failing, neither the revocation nor the deletion can get through before the
  // app quits.
  for (const path of ['/api/share/:id', '/backend/rest/v1/meetings'])
    await control(base, 'faults', { path, status: 503 })
  dataOf(await first.page.evaluate(() => pellwyn.files.deleteMeeting('m1')))
  await first.quit()
  await control(base, 'faults', undefined, 'DELETE')
  // The faults are lifted first, or this would read 503. The 200 proves that the link outlived the
  // deletion, so the later 404 is the work of the restarted app.
  expect(await envelope()).toBe(200)
  // The same profile is used because the outstanding revocation has to survive on disk. Assigning
  // to `first` lets `afterAll` discard the running app.
  first = await launchApp({ profile: first.profile, env })
  await vi.waitFor(async () => expect(await envelope()).toBe(404), SOON)
})
