/*
 * Plays a disk that goes away by renaming the folder that holds the meetings, while the
 * application's own data stays in reach. The tests change, delete or save meetings in the meantime
 * and then plug the disk in again. What needs the disk must either be refused and change nothing,
 * or be remembered and finished later. The whole group runs twice, since a missing disk may leave
 * an empty folder where it was.
 */
import { mkdir, mkdtemp, readdir, rename, rmdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { type Library, openLibrary } from '../support/library.ts'

const DAY = 86_400_000

let profile: string
let library: Library
beforeEach(async () => {
  for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  profile = await mkdtemp(join(tmpdir(), 'tavrine-'))
  await mkdir(join(profile, 'disk'))
  start()
})

/** The application as it is after a start, with its meetings on a disk of their own. */
function start(): void {
  // A new library on the same profile knows only what was written to files, as after a restart.
  // The save path is set again for it each time.
  library = openLibrary(profile)
  library.settings.defaultSavePath = join(profile, 'disk', 'Tavrine')
}

async function save(id: string): Promise<string> {
  const found = { duration_seconds: 1, languages_detected: [], speakers: [] }
  const metadata = { meeting_id: id, title: id, date: '2026-03-01T09:30:00.000Z', ...found }
  return library.recordings.saveMeeting(id, metadata, [])
}

/**
 * Sorted, so that the tests don't depend on the order of the list.
 */
const listed = async () => (await library.recordings.getMeetingsList()).map(({ id }) => id).sort()
const trashed = async () => (await library.trash.list()).map(({ id }) => id)
const folders = async () => (await readdir(join(profile, 'disk', 'Tavrine'))).sort()

describe.each([
  ['leaves nothing in its place', false],
  ['leaves an empty folder in its place', true],
])('a disk that %s while it is away', (_, leavesFolder) => {
  // A function, because the profile gets its value in beforeEach, long after the body of this
  // group has run.
  const disk = () => join(profile, 'disk')
  const unplug = async () => {
    await rename(disk(), `${disk()}-away`)
    if (leavesFolder) await mkdir(disk())
  }
  const plugIn = async () => {
    // fails when something was written in its place
    if (leavesFolder) await rmdir(disk())
    // The disk comes back with the content it had when it went, so nothing that was done in
    // between can have reached it.
    await rename(`${disk()}-away`, disk())
  }

  test('gives a meeting back from the trash once it is there', async () => {
    await save('m1')
    await library.trash.moveToTrash(['m1'])
    await unplug()
    // Tried twice, since the first refusal must not change what the second one finds.
    for (const _ of [1, 2]) await expect(library.trash.restore('m1')).rejects.toThrow('Connect its disk')
    await expect(library.trash.takeBack('m1')).rejects.toThrow('Connect its disk')
    expect(await trashed()).toEqual(['m1'])
    await plugIn()
    await library.trash.restore('m1')
    expect((await library.recordings.getMeetingData('m1'))?.metadata.title).toBe('m1')
  })

  test('keeps what another device deleted, until it can move to the trash', async () => {
    await save('m1')
    await unplug()
    expect(await library.trash.moveToTrash(['m1'])).toEqual([])
    // Nothing was moved, so the meeting is still listed and the trash still empty; the move can be
    // tried again later.
    expect([await listed(), await trashed()]).toEqual([['m1'], []])
    await plugIn()
    expect(await library.trash.moveToTrash(['m1'])).toEqual(['m1'])
    // The meeting's folder has left its old place, and only the trash folder remains beside it.
    expect([await trashed(), await folders()]).toEqual([['m1'], ['Tavrine Trash']])
  })

  test('loses what was deleted, and what has been in the trash for long, once it is back', async () => {
    const kept = await save('m1')
    await save('m2')
    await save('m3')
    // Dated back 31 days, which is long enough to be purged as soon as the disk is there.
    await library.trash.moveToTrash(['m3'], new Date(Date.now() - 31 * DAY))
    await library.recordings.saveShareInfo('m2', { share_id: 's2', url: 'https://tavrine.example/s/s2' })
    await unplug()
    await library.recordings.deleteMeeting('m2')
    // Nothing counts as purged while the folder can't be reached, and m3 stays in the trash.
    expect(await library.trash.purgeExpired()).toBe(0)
    // The deleted m2 leaves the list at once, though its folder is still on the disk that is away.
    expect(await listed()).toEqual(['m1'])
    const revoked: string[] = []
    // Two starts, the first without the disk and the second with it. The first must not forget the
    // work that only the second can finish.
    for (const isBack of [false, true]) {
      if (isBack) await plugIn()
      start()
      // Registered again after each start, as the new library doesn't know it, and before the
      // recovery that finishes the deletion.
      library.recordings.beforeSharedMeetingGoes(async shareId => void revoked.push(shareId))
      await library.recordings.unfinished.recoverOrphanedPartials()
      expect([await listed(), await trashed()]).toEqual([['m1'], isBack ? [] : ['m3']])
    }
    // Once over both starts: neither left out nor repeated when the deletion is taken up again.
    expect(revoked).toEqual(['s2'])
    expect(await folders()).toEqual([basename(kept)])
    // No note of an unfinished change remains, so a later start has nothing to repeat.
    expect(await readdir(join(library.userData, 'meeting-changes'))).toEqual([])
  })

  test('keeps nothing of a save in whose middle it went away', async () => {
    const kept = await save('m1')
    const folder = `${kept}_cut-off`
    await mkdir(folder)
    await writeFile(join(folder, 'transcript.json'), '{}')
    await mkdir(join(library.userData, 'meeting-changes'), { recursive: true })
    // Made by hand, this is the state after a save that was cut off: a folder with part of its
    // files, and a note that says which meeting and folder it was for.
    const change = { meetingId: 'm2', ownerUserId: 'anna', folder, kind: 'save' }
    await writeFile(join(library.userData, 'meeting-changes', 'm2.json'), JSON.stringify(change))
    await unplug()
    await expect(save('m2')).rejects.toThrow('Connect its disk')
    await plugIn()
    await save('m2')
    // The folder that was cut off is gone. Both meetings have the same date, so the new one gets
    // the next free name, with _2 at its end.
    expect(await folders()).toEqual([kept, `${kept}_2`].map(path => basename(path)))
  })

  test('is not written to, nor what stands in its place', async () => {
    await save('m1')
    await unplug()
    await expect(save('m2')).rejects.toThrow('Connect its disk')
    await expect(library.recordings.cloud.materializeCloudMeeting({ id: 'm3' })).rejects.toThrow('Connect')
    await expect(library.recordings.updateMeetingTitle('m1', 'New')).rejects.toThrow('Connect its disk')
    // This is a check too: with an empty folder in its place, rmdir fails if one of the refused
    // calls wrote something there.
    await plugIn()
    await save('m2')
    expect(await listed()).toEqual(['m1', 'm2'])
  })
})
