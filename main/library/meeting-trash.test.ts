/*
 * Exercises the trash against real folders in a temporary directory, with two saved meetings, m1
 * and m2, made anew for each test. Meetings go in through moveToTrash and leave by purge, restore
 * or takeBack; the checks then look at the list, the trash folder and the manifest file. Time is
 * handed in as an argument, so thirty days pass without fake timers. Reading is not passive:
 * listing the trash first purges what has expired, and each operation on the manifest first
 * settles entries whose move was cut off.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { type Library, openLibrary } from '../../tests/support/library.ts'

const DAY = 86_400_000
const NOW = new Date('2026-03-01T10:00:00.000Z')
/**
 * Takes fractions as well: later(1.5) is 36 hours after NOW.
 */
const later = (days: number) => new Date(NOW.getTime() + days * DAY)

let library: Library
beforeEach(async () => {
  for (const name of ['log', 'warn'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  library = openLibrary(await mkdtemp(join(tmpdir(), 'tavrine-')))
  for (const id of ['m1', 'm2']) {
    const found = { duration_seconds: 1, languages_detected: [], speakers: [] }
    const metadata = { meeting_id: id, title: id, date: NOW.toISOString(), ...found }
    await library.recordings.saveMeeting(id, metadata, [])
  }
})

const listed = async () => (await library.recordings.getMeetingsList()).map(({ id }) => id)
/**
 * Gives lines such as "m1 29". Since list() purges at the time it is given, calls within a test
 * must go forward in time.
 */
const trashed = async (now = NOW) =>
  (await library.trash.list(now)).map(item => `${item.id} ${item.days_left}`)
/**
 * Null means that the trash folder itself is gone, which an empty array would not tell.
 */
const inTrash = () => readdir(join(library.saveFolder, 'Tavrine Trash')).catch(() => null)
const manifest = () => join(library.userData, 'meeting-trash-anna.json')

test('a meeting deleted elsewhere waits 30 days, and then goes for good', async () => {
  const { trash } = library
  // The unknown id is not found, and the second m1 is skipped because the manifest has it by then.
  expect(await trash.moveToTrash(['m1', 'unknown', 'm1'], NOW)).toEqual(['m1'])
  expect(await trash.moveToTrash(['m1', 'm2'], later(1))).toEqual(['m2'])
  expect(await listed()).toEqual([])
  // m2 came a day later and expires on day 31, so 29.5 days are left and round up to 30; m1 has
  // 28.5, shown as 29. The latest arrival comes first.
  expect(await trashed(later(1.5))).toEqual(['m2 30', 'm1 29'])
  // The limit is inclusive: m1 expires at exactly this moment and is purged by this call.
  expect(await trashed(later(30))).toEqual(['m2 1'])
  expect(await trashed(later(31))).toEqual([])
  expect(await inTrash()).toBeNull()
})

test.each(['deleted here', 'deleted elsewhere, 30 days ago'])(
  'what the user put beside a transcript stays when the meeting is %s',
  async how => {
    const { trash, recordings, saveFolder } = library
    const folder = (await recordings.getMeetingFolderPath('m1'))!
    // Slides/notes.json bears the name of a meeting's own file, but lies in a folder of the user,
    // so it has to stay.
    const own = ['Slides', 'Slides/notes.json', 'Summary.md', 'contract.pdf']
    for (const name of ['metadata.json.corrupt-1', 'transcript.replaced-2026-03-01T10-00-00-000Z.txt'])
      await writeFile(join(folder, name), 'ours')
    // Repeated calls leave several kept transcripts, which have to go along with the meeting.
    for (const id of ['m1', 'm1', 'm2', 'm2', 'm2']) await recordings.keepTranscript(id)
    await mkdir(join(folder, 'Slides'))
    for (const name of own.slice(1)) await writeFile(join(folder, name), 'signed')
    // A file that the system drops into folders must not keep m2's folder alive.
    await writeFile(join((await recordings.getMeetingFolderPath('m2'))!, '.DS_Store'), '')
    if (how === 'deleted here') {
      expect(await recordings.deleteMeeting('m1')).toContain(`were kept: ${folder}`)
      expect(await recordings.deleteMeeting('m2')).toBeNull()
    } else {
      await trash.moveToTrash(['m1', 'm2'], NOW)
      // Both count as purged, although m1's folder stays behind with the user's files.
      expect(await trash.purgeExpired(later(30))).toBe(2)
    }
    const root = how === 'deleted here' ? saveFolder : join(saveFolder, 'Tavrine Trash')
    const [left = '', ...others] = await readdir(root)
    expect(others).toEqual([])
    expect((await readdir(join(root, left), { recursive: true })).sort()).toEqual(own)
    // Without the index the list has to be made again, and the leftover folder must not bring m1
    // back.
    await rm(join(library.userData, 'meetings-index-anna.json'))
    expect([await listed(), await trashed(later(30))]).toEqual([[], []])
  },
)

test('comes back where it was, or beside whatever took its place', async () => {
  const { trash, recordings } = library
  const folder = await recordings.getMeetingFolderPath('m1')
  await trash.moveToTrash(['m1'])
  // A plain file is enough to block the name, because uniquePath only asks whether something
  // exists there.
  await writeFile(folder!, 'taken')
  await trash.restore('m1')
  expect(await recordings.getMeetingFolderPath('m1')).toBe(`${folder} (2)`)
  expect((await recordings.getMeetingData('m1'))?.metadata.title).toBe('m1')
  expect(await trashed()).toEqual([])
})

test('comes back after the save folder was moved', async () => {
  const { trash, recordings, saveFolder, settings } = library
  await trash.moveToTrash(['m1'])
  settings.defaultSavePath = `${saveFolder} (moved)`
  await rename(saveFolder, settings.defaultSavePath)
  // The old save folder exists again but has no trash in it. The entry is followed because its own
  // trash path is missing and a folder of that name in the new place has its meeting id.
  await mkdir(join(saveFolder, 'Something else'), { recursive: true })
  await trash.restore('m1')
  expect((await recordings.getMeetingData('m1'))?.metadata.title).toBe('m1')
  expect(await readdir(settings.defaultSavePath)).not.toContain('Tavrine Trash')
})

test('stays in the trash when it can not be restored, and says why', async () => {
  const { trash, recordings, userData } = library
  await trash.moveToTrash(['m1', 'm2'])
  // The cloud is asked before the folder moves, so a refusal leaves both meetings where they are.
  trash.setCloudRestore(() => Promise.reject(new Error('offline')))
  await expect(trash.restore('m1')).rejects.toThrow('offline')
  expect(await inTrash()).toHaveLength(2)
  const folder = (await inTrash())!.find(name => name.endsWith('__m1'))!
  await rm(join(library.saveFolder, 'Tavrine Trash', folder), { recursive: true })
  // The trash root still exists because of m2, so m1's folder counts as removed rather than away.
  // This call also drops its entry, which is why restore fails next.
  expect(await trash.takeBack('m1')).toBe(false)
  await expect(trash.restore('m1')).rejects.toThrow('This meeting is no longer in the trash.')
  expect(await trash.list()).toMatchObject([{ id: 'm2' }])
  recordings.setLibraryUser(null)
  await expect(trash.restore('m2')).rejects.toThrow('Sign in to restore meetings.')
  expect(await trash.list()).toEqual([])
  expect(await readdir(userData)).not.toContain('meeting-trash-null.json')
})

test('a damaged manifest is kept, and its last copy counts', async () => {
  await library.trash.moveToTrash(['m1'], NOW)
  await library.trash.moveToTrash(['m2'], NOW)
  await writeFile(manifest(), '[{"id": "m')
  // The backup is one write behind and still has m2 marked as moving in; the read finds it in the
  // trash and ends that move.
  expect((await trashed()).sort()).toEqual(['m1 30', 'm2 30'])
  const kept = (await readdir(library.userData)).find(name => name.includes('trash-anna.json.corrupt-'))
  expect(await readFile(join(library.userData, kept!), 'utf8')).toBe('[{"id": "m')
})

test('a move that a crash cut off never touches a meeting that took the free name since', async () => {
  const { trash, recordings } = library
  const folder = (await recordings.getMeetingFolderPath('m1'))!
  await trash.moveToTrash(['m1'])
  const [entry] = JSON.parse(await readFile(manifest(), 'utf8'))
  await rename((await recordings.getMeetingFolderPath('m2'))!, folder)
  for (const moving of ['in', 'out']) {
    // For "in", m1 is already in the trash, and the folder at its old path has another id, so it
    // is spared. For "out", the trash still holds m1 and the target isn't m1, so the move counts
    // as not done.
    await writeFile(manifest(), JSON.stringify([{ ...entry, moving }]))
    expect(await trashed(new Date())).toEqual(['m1 30'])
  }
  expect((await recordings.getMeetingData('m2'))?.metadata.title).toBe('m2')
  expect(await inTrash()).toHaveLength(1)
})

test('copies that earlier versions left of deleted meetings go, and no others', async () => {
  const { recordings, trash, saveFolder } = library
  const copyOf = (id: string) => JSON.stringify({ meeting_id: id, utterances: [] })
  const write = async (folder: string, id: string, ...others: string[]) => {
    await mkdir(join(saveFolder, folder), { recursive: true })
    for (const name of ['transcript.pre-reprocess-2.json', 'transcript.pre-reprocess-10.json', ...others])
      await writeFile(join(saveFolder, folder, name), copyOf(id))
    // Comes last, since writing files renews the folder's time; the folder has to look long
    // untouched.
    await utimes(join(saveFolder, folder), 0, 0)
  }
  await trash.moveToTrash(['m2'])
  await write('Tavrine_Meeting_1', 'gone', '.DS_Store')
  await write('2026/March/Tavrine_Meeting_2', 'gone')
  await write('Tavrine Trash/Tavrine_Meeting_3__gone', 'gone')
  // Each is spared for a reason of its own: a name the user chose, an extra file, a meeting in the
  // list, one in the trash, and one that is still being filled.
  const kept = [
    'Mine',
    ...['with_more', 'listed', 'trashed', 'arriving'].map(end => `Tavrine_Meeting_${end}`),
  ]
  await write(kept[0]!, 'gone')
  await write(kept[1]!, 'gone', 'contract.pdf')
  await write(kept[2]!, 'm1')
  await write(kept[3]!, 'm2')
  await write(kept[4]!, 'elsewhere')
  // another computer's drive is just bringing it
  await utimes(join(saveFolder, kept[4]!), 0, Date.now() / 1000 - 9)
  setTimeout(() => void writeFile(join(saveFolder, kept[4]!, 'transcript.json'), '{}'), 300)
  const before = await readdir(saveFolder)
  await recordings.removeLeftCopies()
  expect(await readdir(saveFolder)).toEqual(before.filter(name => name !== 'Tavrine_Meeting_1'))
  // The nested copy goes, but the folders of year and month stay.
  expect(await readdir(join(saveFolder, '2026/March'))).toEqual([])
  expect(await inTrash()).toHaveLength(1)
  for (const name of kept) expect((await readdir(join(saveFolder, name))).length).toBeGreaterThan(1)
})
