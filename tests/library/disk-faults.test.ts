/*
 * Makes real writes fail, by a limit on the size of files or by taking away the right to write,
 * and checks that the library reports the error and keeps what it had. The tests take a snapshot
 * of the profile's files, try the changes under the fault, lift the fault and compare. Both faults
 * apply to the whole test process, so they are lifted in a finally block, before anything else has
 * to write.
 */
import { execFileSync } from 'node:child_process'
import { chmod, chown, mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Utterance } from '../../common/meeting.ts'
import { type Library, openLibrary } from '../support/library.ts'

/**
 * The user that a test run by root becomes for a while, after the files were handed over to it.
 */
const NOBODY = 65534
const START = '2026-03-01T09:30:00.000Z'

let profile: string
let library: Library
beforeEach(async () => {
  for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  profile = await mkdtemp(join(tmpdir(), 'tavrine-'))
  library = openLibrary(profile)
})

function lines(count: number): Utterance[] {
  return Array.from({ length: count }, (_, n) => {
    const spoken = { text: `line ${n}`, start: n, end: n + 1, language: 'en', confidence: 1, words: [] }
    return { id: `l${n}`, speaker_id: n % 2, channel: 1, is_final: true, ...spoken }
  })
}

/**
 * Resolves to the folder of the meeting. The two speakers have the ids 0 and 1 that lines() gives
 * out in turn.
 */
function save(id: string, count: number): Promise<string> {
  const speakers = [0, 1].map(speaker => ({ id: speaker, label: `Speaker ${speaker}` }))
  const found = { duration_seconds: count, languages_detected: ['en'], speakers }
  const metadata = { meeting_id: id, title: 'Harbour', date: START, ...found }
  return library.recordings.saveMeeting(id, metadata, lines(count))
}

/** Every file of the profile with its content. */
async function everything(): Promise<Record<string, string>> {
  const files: Record<string, string> = {}
  for (const file of await readdir(profile, { recursive: true, withFileTypes: true })) {
    const path = join(file.parentPath, file.name)
    // a note of what was tried may stay for the next start, and copies of older lists are nobody's concern
    if (file.isFile() && !/meeting-changes|\.bak$/.test(path)) files[path] = await readFile(path, 'utf8')
  }
  return files
}

/** No file can grow beyond this many bytes, as if the disk were full then; it is written up to there. */
function limitFiles(bytes: number | 'unlimited'): void {
  // Only the soft limit, the first value, is lowered. The hard one stays unlimited, so the process
  // may raise the soft one again afterwards.
  execFileSync('prlimit', ['--pid', String(process.pid), `--fsize=${bytes}:unlimited`])
}

const canLimit = process.platform === 'linux'

test.runIf(canLimit)('a full disk costs nothing that was there, nor what is being recorded', async () => {
  const { recordings, temp } = library
  for (const id of ['m1', 'm3', 'm4', 'm5']) await save(id, 20)
  const before = await everything()
  // The recording begins while there is still room; the disk fills up in the middle of it.
  await recordings.unfinished.beginPartialTranscript('m2', START)
  await temp.startTemp('m2')
  try {
    limitFiles(5000)
    // Two slices make 4000 bytes and fit below 5000; the third would need 6000.
    for (const n of [1, 2, 3]) await temp.writeChunk(Buffer.alloc(2000, n))
    for (const line of lines(3)) await recordings.unfinished.partials.appendPartialUtterance('m2', line)
    await temp.finalize()
    await expect(save('m2', 200)).rejects.toThrow('EFBIG')
    await expect(recordings.updateTranscript('m1', lines(200), [])).rejects.toThrow('EFBIG')
    await expect(recordings.updateSummary('m1', 'x'.repeat(6000))).rejects.toThrow('EFBIG')
    // room for the meeting's own file, but not for the list
    limitFiles(1000)
    await expect(recordings.updateMeetingTitle('m1', 'New')).rejects.toThrow('EFBIG')
    // Now not even the meeting's own file fits, so the change fails at an earlier write than with
    // 1000 bytes.
    limitFiles(10)
    await expect(recordings.updateMeetingTitle('m1', 'New')).rejects.toThrow('EFBIG')
    await expect(recordings.updateSpeakerLabel('m1', 0, 'Anna')).rejects.toThrow('EFBIG')
    await expect(library.trash.moveToTrash(['m1'])).rejects.toThrow('EFBIG')
  } finally {
    limitFiles('unlimited')
  }
  const after = await everything()
  // A file that was removed fails here as well, since its content is then undefined.
  for (const path in before) expect(after[path], path).toBe(before[path])
  // The two new files are what the running recording of m2 keeps. The failed save of m2 must add
  // none.
  expect(Object.keys(after).filter(path => !(path in before))).toHaveLength(2)

  // The same process goes on to recover m2, so it must no longer count as the recording that is
  // running.
  library.active.clearActiveRecordingId()
  await recordings.unfinished.recoverOrphanedPartials()
  const recovered = await recordings.getMeetingData('m2')
  expect(recovered?.utterances).toHaveLength(3)
  // the third slice didn't fit, and left no half of itself
  expect(await readFile(recovered!.audio_path!)).toEqual(
    Buffer.concat([Buffer.alloc(2000, 1), Buffer.alloc(2000, 2)]),
  )
  // The four saved before and the recovered one; the failed save of m2 has left no second entry.
  expect(await recordings.getMeetingsList()).toHaveLength(5)
})

test.runIf(canLimit)('a disk that is full for a while leaves no hole in a recording', async () => {
  const failed = vi.fn()
  await library.temp.startTemp('m1', failed)
  try {
    limitFiles(10)
    // Neither slice fits into 10 bytes, yet writeChunk must not reject, or the test would end
    // here. The slices have to be kept until there is room.
    for (const n of [1, 2]) await library.temp.writeChunk(Buffer.alloc(2000, n))
  } finally {
    limitFiles('unlimited')
  }
  await library.temp.writeChunk(Buffer.alloc(2000, 3))
  await library.temp.finalize()
  const pieces = [1, 2, 3].map(n => Buffer.alloc(2000, n))
  // The first two slices are written late but still before the third: 6000 bytes in the order they
  // were recorded.
  expect(Buffer.from((await library.temp.readTempAudioForSave('m1'))!)).toEqual(Buffer.concat(pieces))
  // Two writes failed, but whoever records is told once, not for each slice.
  expect(failed).toHaveBeenCalledOnce()
})

/**
 * Windows has no getuid, which makes this false there.
 */
const canBeNobody = process.getuid?.() === 0

test.runIf(process.platform !== 'win32')('a read-only folder stays as it is, and says so', async () => {
  const folder = await save('m1', 2)
  // The empty name stands for the profile folder itself, which the recursive listing doesn't
  // contain. Without it the other user couldn't enter the temporary folder.
  for (const name of ['', ...(await readdir(profile, { recursive: true }))]) {
    if (canBeNobody) await chown(join(profile, name), NOBODY, NOBODY)
  }
  const { recordings, saveFolder } = library
  const before = await everything()
  // Reading and entering stay allowed, writing doesn't. Both folders need it: one guards the
  // meeting's files, the other the creation and removal of meeting folders.
  await chmod(folder, 0o555)
  await chmod(saveFolder, 0o555)
  try {
    // file modes mean nothing to root
    if (canBeNobody) process.seteuid?.(NOBODY)
    await expect(save('m2', 2)).rejects.toThrow('EACCES')
    await expect(recordings.updateMeetingTitle('m1', 'New')).rejects.toThrow('EACCES')
    await expect(recordings.updateTranscript('m1', lines(3), [])).rejects.toThrow('EACCES')
    await expect(recordings.deleteMeeting('m1')).rejects.toThrow('EACCES')
    // Unlike on a full disk, this doesn't reject: the meeting is just missing from the ids that
    // were moved.
    expect(await library.trash.moveToTrash(['m1'])).toEqual([])
    expect((await recordings.getMeetingData('m1'))?.utterances).toHaveLength(2)
  } finally {
    // Only the effective user was changed, so the process can become root again. It has to before
    // the clean-up below.
    if (canBeNobody) process.seteuid?.(0)
  }
  const after = await everything()
  for (const path in before) expect(after[path], path).toBe(before[path])
  await rm(profile, { recursive: true })
})
