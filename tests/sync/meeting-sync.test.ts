/*
 * Runs several complete devices in one process against a local backend and checks what each of
 * them holds after meetings were edited, deleted, restored, damaged or lost. The order in which a
 * test syncs its devices is part of the scenario: the one with a change goes first, the receiver
 * next, and further turns let a merged result travel back. Trouble on the server is staged by
 * writing to its database, by faults in the router or by a wrapped fetch. Clocks that differ are
 * staged by faking Date alone, so timers and requests keep running.
 */
import { randomBytes } from 'node:crypto'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { setLineSpeaker, setLineText } from '../../common/transcript/transcript-edit.ts'
import {
  type CloudMeetingRow,
  type MeetingContent,
  openMeetingRow,
  sealMeetingRow,
} from '../../main/sync/meetings/rows.ts'
import { E2eeMigration } from '../../main/sync/migration/e2ee-migration.ts'
import { type Device, masterKeyOf } from './device.ts'
import { backendWithDevices, nextMillisecond } from './devices.ts'

const MEETINGS = '/backend/rest/v1/meetings'
/**
 * Random bytes make each recording different, so equal bytes on another device prove that this
 * very one arrived.
 */
const sound = (bytes = 5000) => Buffer.concat([Buffer.from('ID3'), randomBytes(bytes)])
const audioOf = async (device: Device, id: string) =>
  readFileSync((await device.recordings.getMeetingData(id))?.audio_path ?? '')

/** The transcripts that gave way to another one. */
async function setAside({ recordings }: Device): Promise<string> {
  const folder = (await recordings.meetingFolder('m1')) ?? ''
  const copies = readdirSync(folder).filter(name => name.startsWith('transcript.replaced-'))
  return copies.map(name => readFileSync(join(folder, name), 'utf8')).join()
}

/**
 * The first sync of a uploads the meeting and that of b fetches it. The order matters, as b would
 * find nothing otherwise.
 */
async function twoDevicesWithAMeeting() {
  const backend = await backendWithDevices()
  const [a, b] = [backend.device('a'), backend.device('b')]
  const audio = sound()
  await a.saveMeeting('m1', 'Budget', audio)
  await a.syncMeetings()
  await b.syncMeetings()
  return { ...backend, a, b, audio }
}

test('a meeting arrives with its recording and its later edits, and then nothing moves any more', async () => {
  const { a, b, audio, router } = await twoDevicesWithAMeeting()
  expect((await audioOf(b, 'm1')).equals(audio)).toBe(true)
  await b.recordings.updateSummary('m1', 'We agreed.')
  await b.recordings.saveChat('m1', [{ role: 'user', content: 'Why?' }])
  await b.syncMeetings()
  await a.syncMeetings()
  expect((await a.recordings.getMeetingData('m1'))?.summary).toBe('We agreed.')
  expect(await a.recordings.loadChat('m1')).toHaveLength(1)
  expect(a.events).toContainEqual(['sync:updated', { ids: ['m1'] }])

  await a.recordings.cloud.setGhostCheckedAt('m1', new Date().toISOString())
  // Empties the log, so that only the requests of the two quiet rounds are counted.
  router.requests.length = 0
  await a.syncMeetings()
  await b.syncMeetings()
  // Listings may still be read. A write, or a read of whole rows with select=*, would mean that
  // something moved although nothing had changed.
  expect(router.requests.filter(({ method, path }) => method !== 'GET' || path.includes('select=*'))).toEqual(
    [],
  )
})

test.each(['', ' after a restart'])(
  'a meeting whose folder was deleted by hand comes back%s, and one that was sorted elsewhere stays there',
  async when => {
    const { a, device, audio, router } = await twoDevicesWithAMeeting()
    for (const id of ['m2', 'm3']) await a.saveMeeting(id, id)
    await a.syncMeetings()
    // Without a key nothing can be sealed, so the server doesn't have the unsent meeting when its
    // folder is deleted below. It must be listed afterwards all the same.
    a.state.isLocked = true
    const unsent = await a.saveMeeting('unsent', 'Unsent')
    const folderOf = async (id: string) => (await a.recordings.getMeetingFolderPath(id)) ?? ''
    rmSync(await folderOf('m1'), { recursive: true })
    rmSync(unsent, { recursive: true })
    const sorted = join(a.userData, 'meetings', '2026', 'March', 'Board')
    mkdirSync(dirname(sorted), { recursive: true })
    // Moved past the library, so the device has to find the folder at its new place by itself.
    renameSync(await folderOf('m2'), sorted)
    a.state.isLocked = false
    if (when) await a.close()
    const later = when ? device('a') : a
    await later.syncMeetings()
    // Sorted by character code, which puts capitals before small letters.
    expect(await later.titles()).toEqual(['Budget', 'Unsent', 'm2', 'm3'])
    expect((await audioOf(later, 'm1')).equals(audio)).toBe(true)
    expect((await later.recordings.getMeetingData('m2'))?.utterances).toHaveLength(1)
    expect(await later.recordings.getMeetingFolderPath('m2')).toBe(sorted)
    router.requests.length = 0
    await later.syncMeetings()
    // Once everything is back, another sync must not fetch whole rows again.
    expect(router.requests.filter(({ path }) => path.includes('select=*'))).toEqual([])
  },
)

// The save folder itself is still there and merely empty, so this must not be taken for a disk
// that is away, for which nothing is fetched.
test('the only meeting comes back too when its folder was deleted by hand', async () => {
  const { a } = await twoDevicesWithAMeeting()
  rmSync((await a.recordings.getMeetingFolderPath('m1')) ?? '', { recursive: true })
  await a.syncMeetings()
  expect((await a.recordings.getMeetingData('m1'))?.utterances).toHaveLength(1)
})

test('a meeting that was moved stays the meeting, not a copy that was made of it before', async () => {
  const { a } = await twoDevicesWithAMeeting()
  const [folder, saveFolder] = [await a.recordings.meetingFolder('m1'), join(a.userData, 'meetings')]
  // Copied before the summary is written, so reading the summary at the end shows that the moved
  // folder was followed and not the copy.
  cpSync(folder!, join(saveFolder, 'Backup', 'Budget'), { recursive: true })
  await a.recordings.updateSummary('m1', 'We agreed.')
  mkdirSync(join(saveFolder, 'Work'))
  renameSync(folder!, join(saveFolder, 'Work', 'Budget'))
  expect((await a.recordings.getMeetingData('m1'))?.summary).toBe('We agreed.')
})

test("a user's copy of a meeting that was deleted stays where it is, and the meeting can be brought back", async () => {
  const { a, b, device, audio } = await twoDevicesWithAMeeting()
  const copy = join(a.userData, 'meetings', 'Backup', 'Budget')
  cpSync((await a.recordings.meetingFolder('m1')) ?? '', copy, { recursive: true })
  // Deleted in the library only, without the call to the cloud, and closed right after. The
  // restarted device has to pass the deletion on.
  await a.recordings.deleteMeeting('m1')
  await a.close()
  const later = device('a')
  await later.recordings.takeFoundIn()
  // The copy is found and makes the meeting appear again for now. The syncs that follow must still
  // carry the deletion through on both devices.
  expect(await later.titles()).toEqual(['Budget'])
  for (const each of [later, b, later]) await each.syncMeetings()
  expect([await later.titles(), await b.titles()]).toEqual([[], []])
  await later.trash.restore('m1')
  for (const each of [later, b]) await each.syncMeetings()
  expect([await later.titles(), await b.titles()]).toEqual([['Budget'], ['Budget']])
  expect((await audioOf(later, 'm1')).equals(audio)).toBe(true)
  // The copy outlasts deletion and restore, with its recording.
  expect(readdirSync(copy)).toContain('audio.mp3')
})

test('two computers may share a save folder: a deletion leaves what the user added, and can be undone', async () => {
  const { device, folder } = await backendWithDevices()
  const a = device('a')
  mkdirSync(join(folder, 'b'))
  // Both devices now write to one save folder but keep their other data apart. The link is made
  // before b opens, so b starts with it.
  symlinkSync(join(a.userData, 'meetings'), join(folder, 'b', 'meetings'))
  // A file that no device knows of lies in the folder of the meeting. It must remain when the
  // meeting is deleted from there.
  const slides = join(await a.saveMeeting('m1', 'Budget'), 'slides.pdf')
  writeFileSync(slides, 'ours')
  const b = device('b')
  for (const each of [a, b]) await each.syncMeetings()
  await a.deleteMeeting('m1')
  await b.syncMeetings()
  expect([await b.titles(), existsSync(slides)]).toEqual([[], true])
  await b.trash.restore('m1')
  await b.syncMeetings()
  expect((await b.recordings.getMeetingData('m1'))?.utterances).toHaveLength(1)
})

test.each(['', ' while Tavrine was closed'])(
  'what another program brings%s is new to the list and the memory, though the files are up to date',
  async when => {
    const { a, b, device } = await twoDevicesWithAMeeting()
    const [from, to] = [await a.recordings.meetingFolder('m1'), await b.recordings.meetingFolder('m1')]
    if (when) await b.close()
    await a.recordings.updateMeetingTitle('m1', 'Corrected')
    await a.syncMeetings()
    // Stands for a program that copies files between computers. The folder of b then has the new
    // state before b has pulled it, so comparing the files alone would show no difference.
    cpSync(from!, to!, { recursive: true })
    const later = when ? device('b') : b
    await later.syncMeetings()
    expect(await later.titles()).toEqual(['Corrected'])
    expect(later.events).toContainEqual(['transcriptChanged', 'm1'])
    // The news is reported once: with the list emptied, another sync must add no event.
    later.events.length = 0
    await later.syncMeetings()
    expect(later.events).toEqual([])
  },
)

test('a transcript that was lost is fetched again, and nothing that was changed beside it is undone', async () => {
  const { a, b, device } = await twoDevicesWithAMeeting()
  const transcript = join((await a.recordings.meetingFolder('m1')) ?? '', 'transcript.json')
  // Not synced yet when the transcript disappears. Fetching the transcript must therefore not
  // bring the old title back with it.
  await a.recordings.updateMeetingTitle('m1', 'Corrected')
  rmSync(transcript)
  await a.close()
  const later = device('a')
  for (const each of [later, b]) {
    await each.syncMeetings()
    expect((await each.recordings.getMeetingData('m1'))?.utterances).toHaveLength(1)
    expect(await each.titles()).toEqual(['Corrected'])
  }
})

test('every device knows whose voice came first', async () => {
  const { device } = await backendWithDevices()
  const [a, b] = [device('a'), device('b')]
  // These fields are not among those that saveMeeting fills in itself, so b can only have them
  // from the synced row.
  const heardFrom = { in_person: true, imported_from_share: 'share' }
  await a.saveMeeting('m1', 'Budget', undefined, heardFrom)
  await a.syncMeetings()
  await b.syncMeetings()
  expect((await b.recordings.getMeetingData('m1'))?.metadata).toMatchObject(heardFrom)
})

test('an edit made while locked survives a restart, and the later of two edits wins whoever pushes last', async () => {
  const { a, b, device } = await twoDevicesWithAMeeting()
  await b.recordings.updateMeetingTitle('m1', 'Earlier')
  // Makes sure that the edit on a has a later time than the one on b, so the winner is certain.
  await nextMillisecond()
  a.state.isLocked = true
  await a.recordings.updateMeetingTitle('m1', 'Later')
  // The push fails for want of a key, so the edit is only on the disk of a when the device closes.
  await expect(a.sync.pushOnce('m1')).rejects.toThrow('encryption locked')
  await a.close()
  // The earlier edit reaches the server first. The later one, pushed last, has to win by its time,
  // and b has to give its own up.
  await b.syncMeetings()
  const restarted = device('a')
  await restarted.syncMeetings()
  await b.syncMeetings()
  expect([await restarted.titles(), await b.titles()]).toEqual([['Later'], ['Later']])
})

test.each([
  ['with its content', ['updated_at', 'enc_meta']],
  ['only in its time, as by a repeated restore', ['updated_at']],
])('a row that a late request set back is put right: %s', async (_, columns) => {
  const { a, b, database } = await twoDevicesWithAMeeting()
  // Kept from before the edit, to be written back as if an old request had arrived late.
  const old = database.prepare('SELECT updated_at, enc_meta FROM meetings').get() as Record<string, string>
  await a.recordings.updateMeetingTitle('m1', 'Newer')
  await a.syncMeetings()
  // An array in a template is joined by commas, so two columns give "updated_at = ?,enc_meta = ?".
  const change = `UPDATE meetings SET ${columns.map(column => `${column} = ?`)}`
  database.prepare(change).run(...columns.map(column => old[column]!))
  // Here a has to notice that the server is behind and send its state again. Since b hasn't synced
  // after the edit, this is its only way to the new title.
  await a.syncMeetings()
  await b.syncMeetings()
  expect(await b.titles()).toEqual(['Newer'])
})

test('a deleted meeting waits in the other trash, and a tombstone does not undo its restore', async () => {
  const { a, b, device, router, audio } = await twoDevicesWithAMeeting()
  const c = device('c')
  await c.syncMeetings()
  // The deletion fails on the server this one time, so the restarted device has to make up for it.
  router.faults.push({ path: MEETINGS, status: 503, times: 1 })
  await a.deleteMeeting('m1')
  // by a device whose clock is ahead
  const tombstonedAt = new Date(Date.now() + 600_000).toISOString()
  await a.close()
  const restarted = device('a', { tombstonedAt: () => tombstonedAt })
  for (const each of [restarted, b, c]) await each.syncMeetings()
  expect([await restarted.titles(), await b.titles()]).toEqual([[], []])
  expect(b.events).toContainEqual(['sync:removedElsewhere', { ids: ['m1'] }])

  await b.trash.restore('m1')
  // The two others sync before b does and must still get the meeting, so the restore has to reach
  // the server without waiting for a sync of b.
  for (const each of [restarted, c, b]) await each.syncMeetings()
  for (const each of [restarted, b, c]) {
    expect([await each.titles(), await each.trash.list()]).toEqual([['Budget'], []])
    expect((await audioOf(each, 'm1')).equals(audio)).toBe(true)
  }
})

test('swapped, stripped and hostile rows are refused alone', async () => {
  const { a, b, database } = await twoDevicesWithAMeeting()
  for (const id of ['m2', 'm3']) await a.saveMeeting(id, id)
  await a.syncMeetings()
  // The first row carries the sealed data of another meeting, the second has lost its content but
  // claims a far later time, and the third has an id that would lead out of the meetings folder if
  // used as a path.
  database.exec(`
    UPDATE meetings SET enc_meta = (SELECT enc_meta FROM meetings WHERE id = 'm3') WHERE id = 'm2';
    UPDATE meetings SET enc_blob = NULL, updated_at = '2099-01-01T00:00:00+00:00' WHERE id = 'm1';
    INSERT INTO meetings (id, user_id, title) VALUES ('../outside', 'user-ann', 'Hostile')`)
  await b.syncMeetings()
  // Since b never had m2, it is missing, while m1 stays as b knew it. The intact m3 arrives in
  // spite of its neighbours.
  expect(await b.titles()).toEqual(['Budget', 'm3'])
  expect((await b.recordings.getMeetingData('m1'))?.utterances).toHaveLength(1)
})

test('a pull that outlives its account writes nothing into the next one', async () => {
  const { device } = await twoDevicesWithAMeeting()
  const c: Device = device('c', {
    // Dropping the signal lets the request finish even when the pull is cancelled. The account
    // changes once the rows have arrived but before the pull gets to see them.
    fetch: async (url, init) => {
      const response = await fetch(url, { ...init, signal: null })
      if (String(url).includes('select=*')) c.account.set({ userId: 'user-ben', email: null })
      return response
    },
  })
  // The first sync belongs to the old account and is aborted. The second runs for the new one,
  // which has no meetings.
  await expect(c.syncMeetings()).rejects.toMatchObject({ name: 'AbortError' })
  expect(await c.syncMeetings()).toEqual({ pulled: 0, total: 0 })
  expect(await c.titles()).toEqual([])
})

test('listings are read past their first page, and a failed batch keeps what came before it', async () => {
  const { database, device } = await backendWithDevices()
  const insert = database.prepare(
    `INSERT INTO meetings (id, user_id, date, duration_seconds, v) VALUES (?, 'user-ann', ?, 1, ?)`,
  )
  // The 1000 newer rows are marked as sealed with v = 2, and the 14 older plain ones come after
  // them, so a listing that ended after 1000 rows would miss all of the plain ones.
  for (let i = 0; i < 1014; i++) insert.run(`m${i}`, i < 1000 ? '2026-02-01' : '2026-01-01', i < 1000 ? 2 : 1)
  let batches = 0
  const a = device('a', {
    // Lets the first batch of whole rows through and fails the second one only.
    fetch: (url, init) =>
      String(url).includes('select=*') && ++batches === 2 ? Promise.reject(new Error()) : fetch(url, init),
  })
  // While locked, the sealed rows stay out of the count and the 14 plain ones remain. Ten of them
  // come with the first batch, and the call after the failure fetches just the other four.
  a.state.isLocked = true
  await expect(a.syncMeetings()).rejects.toThrow('stopped after 10 of 14 rows')
  // After the failure automatic pulls are held back, but the direct call below still works.
  expect(a.sync.autoPullAllowed()).toBe(false)
  expect(await a.syncMeetings()).toEqual({ pulled: 4, total: 14 })
})

test('a cut download leaves a damaged recording in place, and a whole one replaces it', async () => {
  const { device, router } = await backendWithDevices()
  const [a, audio] = [device('a'), sound(1_500_000)]
  const folder = await a.saveMeeting('m1', 'Long', audio)
  await a.syncMeetings()
  await a.close()
  // Written while the device is closed, so it meets the damaged file at its start.
  writeFileSync(join(folder, 'audio.mp3'), 'damaged')
  const restarted = device('a')
  // The limit is below the size of the recording, and the fault has no count, so it holds until
  // the list is emptied below.
  router.faults.push({ path: '/blobs/*', cutAfter: 900_000 })
  await restarted.syncMeetings()
  // The part that did arrive must not take the place of the file, not even of a damaged one.
  expect(String(await audioOf(restarted, 'm1'))).toBe('damaged')
  router.faults.length = 0
  await restarted.syncMeetings()
  expect((await audioOf(restarted, 'm1')).equals(audio)).toBe(true)
})

test('an old plain meeting is healed and sealed, and its readable recording goes even after a failed delete', async () => {
  const { device, database, router, blobs } = await backendWithDevices()
  const line = {
    id: 'u',
    speaker_id: 0,
    channel: 1,
    text: 'Heard.',
    start: 0,
    end: 1,
    language: 'en',
    confidence: 1,
    is_final: true,
    words: [],
  }
  const a = device('a', {
    transcribeBytes: async () => ({ utterances: [line], speakers: [{ id: 0, label: 'Speaker 1' }] }),
  })
  database.exec(
    `INSERT INTO meetings (id, user_id, title, date, updated_at) VALUES ('old', 'user-ann', 'Plain', '2024-01-01', '2024-01-01')`,
  )
  const audio = sound()
  // Uploaded without being sealed, as the recording of an old plain meeting.
  const url = await a.blobs.upload({
    tokenRoute: '/api/share/upload',
    accessToken: 'user-ann',
    pathname: 'meetings/old/audio.m4a',
    body: [audio],
  })
  database.prepare('UPDATE meetings SET audio_url = ?').run(url)
  await a.syncMeetings()
  expect(await a.recordings.getMeetingData('old')).toMatchObject({
    metadata: { source: 'mobile' },
    utterances: [{ text: 'Heard.' }],
  })

  const migration = new E2eeMigration(a.sync, a.sync.active()!)
  // The deletion of the readable recording fails once. The run must then count the meeting as
  // failed and set no completion time, so that the next run takes it up again.
  router.faults.push({ path: '/api/blob/delete', status: 500, times: 1 })
  expect(await migration.run()).toMatchObject({ total: 1, failed: 1, completedAt: undefined })
  expect(await migration.getFailedDetails()).toMatchObject([
    { meetingId: 'old', error: 'plaintext blob delete failed (500)' },
  ])
  // Looked up before the second run, because that one removes the file.
  const plain = blobs.findByUrl(url)?.path ?? ''
  expect(await migration.run()).toMatchObject({ failed: 0, completedAt: expect.any(String) })
  expect(existsSync(plain)).toBe(false)
  expect(database.prepare('SELECT title, v, audio_url FROM meetings').get()).toEqual({
    title: null,
    v: 2,
    audio_url: `${url}.tve`,
  })
  // A device that never saw the plain meeting has to get the same sound out of the sealed copy.
  const b = device('b')
  await b.syncMeetings()
  expect((await audioOf(b, 'old')).equals(audio)).toBe(true)
})

test('the backend can neither choose a content key nor turn a sealed row into a plain one', async () => {
  const { b, database, device } = await twoDevicesWithAMeeting()
  // Turns the sealed row into a plain one with a far later time. Having the sealed meeting
  // already, b must keep its own title and lines.
  database.exec(`UPDATE meetings SET v = 1, enc_key = NULL, title = 'Forged', updated_at = '2099-01-01'`)
  await b.syncMeetings()
  expect(await b.recordings.getMeetingData('m1')).toMatchObject({
    metadata: { title: 'Budget' },
    utterances: [{}],
  })

  // The key is put into every row on its way to c. This device never had the sealed meeting, so it
  // takes the plain row, but it must not store the key that came along.
  const content_key = randomBytes(32).toString('base64url')
  const c = device('c', {
    fetch: async (url, init) => {
      const response = await fetch(url, init)
      if (!String(url).includes('select=*')) return response
      return Response.json(((await response.json()) as object[]).map(row => ({ ...row, content_key })))
    },
  })
  await c.syncMeetings()
  expect([await c.titles(), await c.recordings.cloud.getContentKey('m1')]).toEqual([['Forged'], null])
})

test('a summary that the winning edit never saw still reaches every device, and so does who gave the title', async () => {
  const { a, b } = await twoDevicesWithAMeeting()
  await a.recordings.updateSummary('m1', 'We agreed.')
  await a.syncMeetings()
  await nextMillisecond()
  // This edit is later, but b hasn't pulled the summary yet. Taking its row as a whole would lose
  // the summary.
  await b.recordings.updateMeetingTitle('m1', 'Mine')
  await b.sync.pushOnce('m1')
  for (const each of [a, b]) await each.syncMeetings()
  for (const each of [a, b]) {
    expect(await each.recordings.getMeetingData('m1')).toMatchObject({
      summary: 'We agreed.',
      metadata: { title: 'Mine', title_source: 'user' },
    })
    // Each device received something from the other, so each has to report a change.
    expect(each.events).toContainEqual(['transcriptChanged', 'm1'])
  }
})

test('opening a meeting takes back nothing that was corrected on another device', async () => {
  const { a, b } = await twoDevicesWithAMeeting()
  await a.recordings.updateMeetingTitle('m1', 'Corrected title')
  await a.recordings.updateSpeakerLabel('m1', 1, 'Maria')
  const { utterances, metadata } = (await a.recordings.getMeetingData('m1'))!
  await a.recordings.updateTranscript('m1', [{ ...utterances[0]!, text: 'Corrected.' }], metadata.speakers)
  await a.sync.pushOnce('m1')
  await nextMillisecond()
  // What b writes from here on is later than all corrections of a, and is based on a state without
  // them. The parts must be merged one by one.
  await b.recordings.updateSummary('m1', 'Written by the application.')
  await b.recordings.saveChat('m1', [{ role: 'user', content: 'Why?' }])
  await b.recordings.updateSpeakerLabel('m1', 0, 'Ann')
  await b.sync.pushOnce('m1')
  // Only a syncs here. That b has the corrections below shows that its push took them over from
  // the newer row.
  await a.syncMeetings()
  for (const each of [a, b]) {
    expect(await each.recordings.getMeetingData('m1')).toMatchObject({
      metadata: { title: 'Corrected title', speakers: [{ label: 'Ann' }, { label: 'Maria' }] },
      utterances: [{ text: 'Corrected.' }],
      summary: 'Written by the application.',
    })
    expect(await each.recordings.loadChat('m1')).toHaveLength(1)
  }
})

test('of two corrected transcripts the later one wins, and the other stays in the folder', async () => {
  const { a, b } = await twoDevicesWithAMeeting()
  const correct = async ({ recordings }: Device, text: string, isAutomatic = false) => {
    const { utterances, metadata } = (await recordings.getMeetingData('m1'))!
    const lines = [{ ...utterances[0]!, text }]
    await recordings.updateTranscript('m1', lines, metadata.speakers, {}, { isAutomatic })
  }
  const textOn = async ({ recordings }: Device) =>
    (await recordings.getMeetingData('m1'))?.utterances.map(({ text }) => text)
  await correct(a, 'Earlier.')
  await nextMillisecond()
  await correct(b, 'Later.')
  // The later text goes up first, then a receives it and puts its own aside, and b sees that
  // nothing else comes.
  for (const each of [b, a, b]) await each.syncMeetings()
  expect([await textOn(a), await textOn(b)]).toEqual([['Later.'], ['Later.']])
  const folder = (await a.recordings.meetingFolder('m1')) ?? ''
  const [replaced = ''] = readdirSync(folder).filter(name => name.startsWith('transcript.replaced-'))
  expect(JSON.parse(readFileSync(join(folder, replaced), 'utf8'))).toMatchObject({
    utterances: [{ text: 'Earlier.' }],
  })

  // The clock stands still, so both corrections get the same millisecond. It is a minute ahead so
  // that they are later than the earlier edits.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  await correct(a, 'Also now, on a.')
  await correct(b, 'Now, on b.')
  vi.useRealTimers()
  for (const each of [a, b, a]) await each.syncMeetings()
  // With equal times it is left open which text wins. The test only asks that the other one can
  // still be found in a folder.
  const kept = [await textOn(a), await setAside(a), await setAside(b)].join()
  for (const text of ['Also now, on a.', 'Now, on b.']) expect(kept).toContain(text)

  await correct(a, 'By the user.')
  await nextMillisecond()
  // Later but made by the application, so it must give way to what the user wrote.
  await correct(b, 'By the application.', true)
  for (const each of [a, b, a]) await each.syncMeetings()
  expect([await textOn(a), await textOn(b)]).toEqual([['By the user.'], ['By the user.']])
})

test('corrections of different lines on two devices all stay, whoever was later', async () => {
  const { a, b } = await twoDevicesWithAMeeting()
  const { speakers } = (await a.recordings.getMeetingData('m1'))!.metadata
  const lines = ['One', 'Two', 'Three'].map((text, start) => ({ speaker_id: 1, text, start, end: start + 1 }))
  await a.recordings.updateTranscript('m1', lines, speakers)
  for (const each of [a, b]) await each.syncMeetings()
  // What setLineSpeaker leaves on a line: the new speaker and the mark that it was set by hand.
  const corrected = { speaker_id: 0, speakerEdited: true }
  await a.recordings.updateTranscript('m1', setLineText(lines, 0, 'One, by a'), speakers)
  await nextMillisecond()
  // Lines are counted from 0, so b changes the text of the third one and gives the second to
  // speaker 0, while a changes the first.
  const ofB = setLineSpeaker(setLineText(lines, 2, 'Three, by b'), 1, 0)
  await b.recordings.updateTranscript('m1', ofB, speakers)
  for (const each of [a, b, a]) await each.syncMeetings()
  for (const { recordings } of [a, b])
    expect((await recordings.getMeetingData('m1'))?.utterances).toMatchObject([
      { text: 'One, by a' },
      { text: 'Two', ...corrected },
      { text: 'Three, by b' },
    ])
  // After the merge there is nothing left to fetch, so the devices don't keep sending the result
  // back and forth.
  for (const each of [a, b]) expect(await each.syncMeetings()).toMatchObject({ pulled: 0 })
})

test('a summary that was changed in another program stays, and reaches the other devices', async () => {
  const { a, b } = await twoDevicesWithAMeeting()
  await a.recordings.updateSummary('m1', 'Written by the application.')
  for (const each of [a, b]) await each.syncMeetings()
  const folder = (await a.recordings.meetingFolder('m1')) ?? ''
  // Written straight to the file, so the library isn't told. The sync has to notice by itself that
  // the summary is new.
  writeFileSync(join(folder, 'summary.md'), 'Corrected by hand.')
  await b.recordings.updateMeetingTitle('m1', 'New title')
  // The title of b goes up first. The change by hand then has to join it instead of being
  // overwritten.
  for (const each of [b, a, b]) await each.syncMeetings()
  for (const { recordings } of [a, b])
    expect(await recordings.getMeetingData('m1')).toMatchObject({
      metadata: { title: 'New title' },
      summary: 'Corrected by hand.',
    })
})

test('what waits to be sent is kept, however often others change the meeting meanwhile', async () => {
  const { a, b } = await twoDevicesWithAMeeting()
  const change = async ({ recordings }: Device, text: string) => {
    const { utterances, metadata } = (await recordings.getMeetingData('m1'))!
    await recordings.updateTranscript('m1', [{ ...utterances[0]!, text }], metadata.speakers)
    const read = await recordings.loadChat('m1')
    await recordings.saveChat('m1', [...read, { role: 'user', content: text }], read)
  }
  // Holds back what a writes until the key is there again, while b goes on syncing.
  a.state.isLocked = true
  await change(a, 'Waiting.')
  // Runs 31 times, from 0 to 30, and adds one chat message each time. With the one from a that
  // makes the 32 expected below.
  for (let i = 0; i <= 30; i++) {
    await change(b, `Correction ${i}.`)
    await b.syncMeetings()
  }
  a.state.isLocked = false
  for (const each of [a, b]) await each.syncMeetings()
  // The waiting text loses to the later corrections but must still be found in the folder.
  expect(await setAside(a)).toContain('Waiting.')
  for (const { recordings } of [a, b]) expect(await recordings.loadChat('m1')).toHaveLength(32)
})

test.each([
  ['while a correction is being made', false],
  ['between the reading of the lines and of the speakers', true],
])('what a sync brings %s is not lost', async (_, isHalfRead) => {
  const { a, b } = await twoDevicesWithAMeeting()
  // Read before the sync, as by a window that was open all the time. The edits further down are
  // based on this state.
  const read = (await a.recordings.getMeetingData('m1'))!
  const chat = await a.recordings.loadChat('m1')
  const corrected = (text: string) => [{ ...read.utterances[0]!, text }]
  await b.recordings.updateTranscript('m1', corrected('From b.'), read.metadata.speakers)
  await b.recordings.updateSpeakerLabel('m1', 1, 'Maria')
  await b.recordings.saveChat('m1', [{ role: 'user', content: 'Asked on b' }])
  await b.syncMeetings()
  await a.syncMeetings()

  // Mixes old lines with the speakers that the sync has brought, as when it ran between the two
  // reads.
  if (isHalfRead) read.metadata = (await a.recordings.getMeetingData('m1'))!.metadata
  const { speakers } = read.metadata
  // The speakers given here may still have the old label. As the state that was read goes along,
  // an unchanged label can be told from one that the user set, and "Maria" stays.
  await a.recordings.updateTranscript('m1', corrected('From a.'), speakers, {}, { read })
  // The old chat is given as the base as well, so the message of b, which it lacks, isn't taken
  // for deleted.
  await a.recordings.saveChat('m1', [...chat, { role: 'user', content: 'Asked on a' }], chat)
  for (const each of [a, b]) await each.syncMeetings()
  for (const { recordings } of [a, b]) {
    expect(await recordings.getMeetingData('m1')).toMatchObject({
      metadata: { speakers: [{}, { label: 'Maria' }] },
      utterances: [{ text: 'From a.' }],
    })
    expect(await recordings.loadChat('m1')).toHaveLength(2)
  }
  expect(await setAside(a)).toContain('From b.')
})

test('two devices that add to a newer row at the same moment lose neither addition', async () => {
  const { a, device } = await twoDevicesWithAMeeting()
  let isHeld = false
  const released = Promise.withResolvers<void>()
  const arrived = Promise.withResolvers<void>()
  const b = device('b2', {
    fetch: async (url, init) => {
      // Stops the write of b just before it goes out, and tells the test that b has got this far.
      // Once isHeld is false, further requests pass at once.
      if (isHeld && init?.method === 'POST' && String(url).includes(MEETINGS)) {
        arrived.resolve()
        await released.promise
      }
      return fetch(url, init)
    },
  })
  await b.syncMeetings()
  await a.recordings.saveChat('m1', [{ role: 'user', content: 'Asked on a' }])
  await b.recordings.saveChat('m1', [{ role: 'user', content: 'Asked on b' }])
  // Puts the title edit ten minutes ahead of both chats. Each device then meets a row that is
  // newer than its own and has to add its message to it.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 })
  const ahead = device('c')
  await ahead.syncMeetings()
  await ahead.recordings.updateMeetingTitle('m1', 'From a clock that is ahead')
  await ahead.sync.pushOnce('m1')
  vi.useRealTimers()

  isHeld = true
  const pushing = b.syncMeetings()
  await arrived.promise
  // This write lands after b has prepared its own and before that one goes out. The held write
  // must not wipe out the message of a.
  await a.syncMeetings()
  isHeld = false
  released.resolve()
  await pushing
  // Two rounds, so that whatever had to be sent again also gets back to the other device.
  for (const each of [a, b, a, b]) await each.syncMeetings()
  for (const { recordings } of [a, b]) expect(await recordings.loadChat('m1')).toHaveLength(2)
})

test("a row of an older build replaces what wasn't changed here", async () => {
  const { a, b, database } = await twoDevicesWithAMeeting()
  await a.recordings.updateSpeakerLabel('m1', 1, 'Maria')
  await a.syncMeetings()
  const masterKey = masterKeyOf('user-ann')
  const sealed = database.prepare('SELECT * FROM meetings').get() as unknown as CloudMeetingRow
  // Opens the row with the key of the user and seals it again without its part_versions and with a
  // slightly later time, the way a build that doesn't know them would leave it.
  const { contentKey, row } = await openMeetingRow(masterKey, sealed)
  const [content, at] = [{ ...row, part_versions: undefined }, new Date(Date.now() + 1).toISOString()]
  const { enc_meta } = await sealMeetingRow(
    'm1',
    'user-ann',
    masterKey,
    contentKey,
    content as MeetingContent,
    at,
  )
  database.prepare('UPDATE meetings SET enc_meta = ?, updated_at = ?').run(enc_meta!, at)
  // The title is the one thing changed on b, so it must win, while the label has to come from the
  // row.
  await b.recordings.updateMeetingTitle('m1', 'Changed here')
  for (const each of [b, a]) await each.syncMeetings()
  for (const each of [a, b]) {
    expect((await each.recordings.getMeetingData('m1'))?.metadata).toMatchObject({
      title: 'Changed here',
      speakers: [{}, { label: 'Maria' }],
    })
  }
})

test('a later edit brings a deleted meeting back, and its deletion is forgotten', async () => {
  const { a, b, router } = await twoDevicesWithAMeeting()
  // The server refuses the deletion, so only a knows of it, through its tombstone.
  router.faults.push({ path: MEETINGS, status: 503, times: 1 })
  await a.deleteMeeting('m1')
  expect(a.tombstonedAt('m1')).not.toBeNull()
  // Leaves a clear distance between the deletion and the edit, so the edit is the later one beyond
  // doubt.
  await new Promise(resolve => setTimeout(resolve, 2100))
  await b.recordings.updateMeetingTitle('m1', 'Still needed')
  await b.syncMeetings()
  // the retry of the deletion comes first
  await a.sync.deleteCloudMeeting('m1')
  for (const each of [a, b]) await each.syncMeetings()
  expect([await a.titles(), await b.titles()]).toEqual([['Still needed'], ['Still needed']])
  expect(a.tombstonedAt('m1')).toBeNull()
})

test.each(['named', 'unnamed'])(
  'a computer whose data were lost keeps what its %s folders have',
  async kind => {
    const { a, b, device } = await twoDevicesWithAMeeting()
    const correct = ({ recordings }: Device, text: string) =>
      recordings.updateTranscript('m1', [{ speaker_id: 1, text, start: 0, end: 2 }], [])
    // Never sent before the data are lost, so the folder has the only copy of this text.
    await correct(a, 'Corrected offline')
    const date = '2025-01-01T09:00:00.000Z'
    if (kind === 'named') await a.saveMeeting('m2', 'Recorded offline', undefined, { date })
    const saved = (await a.recordings.meetingFolder('m1')) ?? ''
    await a.close()
    const folder = `${saved}_UPLOADED-m1`
    renameSync(saved, folder)
    // Takes away everything but the meetings themselves, so what the device knew about its syncs
    // is gone as well.
    for (const name of readdirSync(a.userData))
      if (name !== 'meetings') rmSync(join(a.userData, name), { recursive: true })
    if (kind === 'unnamed') {
      // Removes the owner from the metadata, so the folder no longer says whose meeting it is.
      const { owner: _, ...older } = JSON.parse(readFileSync(join(folder, 'metadata.json'), 'utf8'))
      writeFileSync(join(folder, 'metadata.json'), JSON.stringify(older))
    }
    await b.recordings.updateMeetingTitle('m1', 'Renamed elsewhere')
    await b.syncMeetings()
    const again = device('a')
    // The device that lost its data syncs twice before b, so that its correction is on the server
    // when b looks.
    for (const each of [again, again, b]) await each.syncMeetings()
    for (const each of [again, b]) {
      expect(await each.titles()).toEqual([
        ...(kind === 'named' ? ['Recorded offline'] : []),
        'Renamed elsewhere',
      ])
      expect((await each.recordings.getMeetingData('m1'))?.utterances).toMatchObject([
        { text: 'Corrected offline' },
      ])
    }
    // The folder stays where it is under its changed name, and no second one takes over.
    expect(await again.recordings.meetingFolder('m1')).toBe(folder)
  },
)

test('nothing is fetched for meetings whose disk is away, until it is back', async () => {
  const { a, device, router } = await twoDevicesWithAMeeting()
  await a.close()
  const folder = join(a.userData, 'meetings')
  // The whole save folder is gone, as when an external disk is unplugged. The meetings must not
  // count as deleted by hand, or all of them would be downloaded.
  renameSync(folder, `${folder}-away`)
  const again = device('a')
  const fetched = async () => {
    router.requests.length = 0
    await again.syncMeetings()
    // Counts reads of whole rows and of recordings; plain listings are left out.
    return router.requests.filter(({ path }) => path.includes('select=*') || path.startsWith('/blobs')).length
  }
  expect(await fetched()).toBe(0)
  renameSync(`${folder}-away`, folder)
  // The first sync after the return catches up, and the next one has nothing more to fetch.
  expect(await fetched()).toBeGreaterThan(0)
  expect(await fetched()).toBe(0)
  expect(await again.titles()).toEqual(['Budget'])
})

test('a deletion and a restore hold when the clocks differ and the server forgets them', async () => {
  const { a, b, database } = await twoDevicesWithAMeeting()
  await a.saveMeeting('m2', 'Restored')
  for (const each of [a, b]) await each.syncMeetings()
  const rows = () => database.prepare('SELECT id, updated_at, deleted_at FROM meetings').all()
  // Puts only the times and deletion marks back, not the contents. The defaults replace undefined
  // but not null, so a row that wasn't deleted gets its null again.
  const putBack = (older: ReturnType<typeof rows>) => {
    for (const { id = '', updated_at = '', deleted_at = '' } of older)
      database
        .prepare('UPDATE meetings SET updated_at = ?, deleted_at = ? WHERE id = ?')
        .run(updated_at, deleted_at, id)
  }
  const before = rows()
  // Both deletions are dated ten minutes ahead. The restore of m2 on b then has an earlier time
  // than the deletion it undoes, and must hold anyway.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 })
  await a.deleteMeeting('m1')
  await a.deleteMeeting('m2')
  vi.useRealTimers()
  await b.syncMeetings()
  const deleted = rows()
  await b.trash.restore('m2')
  // First the server is left as it is, then it believes that both are deleted, and last that
  // neither ever was. Each time the devices have to bring it back to the same result.
  for (const older of [null, deleted, before]) {
    if (older) putBack(older)
    for (const each of [b, a, b, a]) await each.syncMeetings()
    expect([await a.titles(), await b.titles()]).toEqual([['Restored'], ['Restored']])
  }
})

test('a restore holds against a device that missed it, whose clock is ahead, when the server forgets both', async () => {
  const { a, b, database, device } = await twoDevicesWithAMeeting()
  const ahead = device('ahead')
  await ahead.syncMeetings()
  const before = database.prepare('SELECT updated_at FROM meetings').get()?.updated_at ?? ''
  await a.deleteMeeting('m1')
  await b.syncMeetings()
  // This device takes in the deletion while its clock is ahead, so its record of it may be dated
  // after the restore that b makes later.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 })
  await ahead.syncMeetings()
  vi.useRealTimers()
  await b.trash.restore('m1')
  for (const each of [b, a]) await each.syncMeetings()
  // The server now knows neither the deletion nor the restore, so the devices have to settle it
  // from what they remember.
  database.prepare('UPDATE meetings SET updated_at = ?, deleted_at = NULL').run(before)
  // The device that missed the restore goes first, which gives its old deletion every chance to
  // spread.
  for (const each of [ahead, b, a, ahead]) await each.syncMeetings()
  for (const each of [a, b, ahead]) expect(await each.titles()).toEqual(['Budget'])
})

test('an edit that a deletion overtook is there after a restore, also when the server forgot the deletion', async () => {
  const { a, b, database } = await twoDevicesWithAMeeting()
  await b.recordings.updateMeetingTitle('m1', 'Edited')
  // Dates the deletion after the edit of b, so the edit can't call it off.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 })
  await a.deleteMeeting('m1')
  vi.useRealTimers()
  await b.syncMeetings()
  // The row looks alive again, but b has already taken in the deletion and must not bring the
  // meeting back by itself.
  database.exec('UPDATE meetings SET deleted_at = NULL')
  await b.syncMeetings()
  expect(await b.titles()).toEqual([])
  await b.trash.restore('m1')
  for (const each of [b, a]) await each.syncMeetings()
  // The title that b set before the deletion reached it has to come back with the restore, on both
  // devices.
  expect([await a.titles(), await b.titles()]).toEqual([['Edited'], ['Edited']])
})

test('an edit made before a server that was put back has everything again counts as the latest', async () => {
  const { a, b, database, device } = await twoDevicesWithAMeeting()
  const old = database.prepare('SELECT updated_at, enc_meta FROM meetings').get() as Record<string, string>
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 })
  await a.recordings.updateMeetingTitle('m1', 'From a clock that is ahead')
  vi.useRealTimers()
  for (const each of [a, b]) await each.syncMeetings()
  await b.close()
  // The server falls back to the first title while both devices already have the one from the fast
  // clock.
  database.prepare('UPDATE meetings SET updated_at = ?, enc_meta = ?').run(old.updated_at!, old.enc_meta!)

  // Until this is set the device can read but not write, so it sees the old state of the server
  // without being able to correct it.
  let mayWrite = false
  const restarted = device('b', {
    fetch: async (url, init) => {
      if (!mayWrite && init?.method === 'POST') throw new TypeError('fetch failed')
      return fetch(url, init)
    },
  })
  await restarted.syncMeetings()
  // By the clock this is earlier than the title from the fast clock, but it was made on top of
  // that one and must count as later.
  await restarted.recordings.updateMeetingTitle('m1', 'On top of it')
  mayWrite = true
  // Here a comes first with the title it still holds, so the new one has to win against it on the
  // server.
  for (const each of [a, restarted, a]) await each.syncMeetings()
  expect([await a.titles(), await restarted.titles()]).toEqual([['On top of it'], ['On top of it']])
})

test('an old meeting whose row the server has lost goes up again', async () => {
  const { database, device } = await backendWithDevices()
  const a = device('a')
  // Dated years back, so that the meeting must go up again although it is anything but recent.
  await a.saveMeeting('m1', 'Old', undefined, { date: '2020-01-01', created_at: '2020-01-01' })
  await a.syncMeetings()
  database.exec('DELETE FROM meetings')
  const announced: unknown[] = []
  // Notes the meeting and the rows that the server has at that moment. The empty list expected
  // below proves that the hook runs before the row is written.
  a.recordings.beforeNewMeeting(async (...meeting) => {
    announced.push(meeting, database.prepare('SELECT id FROM meetings').all())
  })
  await a.syncMeetings()
  expect(announced).toEqual([['m1', 'user-ann', ['m1']], []])
  database.exec('DELETE FROM meetings')
  // The announcement fails once, so the first sync may leave the meeting unsent. The second has to
  // try again.
  vi.spyOn(a.recordings, 'announceNewMeeting').mockRejectedValueOnce(new Error('offline'))
  await a.syncMeetings()
  await a.syncMeetings()
  const b = device('b')
  await b.syncMeetings()
  expect(await b.titles()).toEqual(['Old'])
})

test('a server that was put back to before a recording came learns of it again', async () => {
  const { database, device } = await backendWithDevices()
  const a = device('a')
  await a.saveMeeting('m1', 'Budget', sound())
  await a.syncMeetings()
  const hasSound = () => database.prepare('SELECT 1 FROM meetings WHERE audio_url IS NOT NULL').get()
  expect(hasSound()).toBeDefined()
  // The row stays and only its link to the recording is lost, so a has to notice this without any
  // change to the meeting.
  database.exec('UPDATE meetings SET audio_url = NULL')
  await a.syncMeetings()
  expect(hasSound()).toBeDefined()
})
