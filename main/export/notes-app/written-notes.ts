import { createHash } from 'node:crypto'
import { readdir, readFile, realpath, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { fieldsOf, listOf, parseJson } from '../../../common/values.ts'
import { replaceFile } from '../../basics/atomic-file.ts'
import { checkMeetingId } from '../../library/meeting-id.ts'
import { inBatches } from '../../library/meeting-index.ts'
import { meetingIdOf } from './meeting-note.ts'

/** What the export knows of a note that it wrote. */
export interface WrittenNote {
  name: string
  title: string
  /** By the clock of the computer that wrote it first: in another time zone the note stays as it is. */
  day: string
  time: string
  /** Of the text as it was written. Any other text is the user's. */
  hash: string
  /** Whose notes got a link to it. */
  people: string[]
}

export const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

/** In the vault, so that every computer that shares the notes knows it too. Notes apps pass over hidden folders. */
const recordPath = (vault: string, meetingId: string) =>
  join(vault, '.tavrine', `${checkMeetingId(meetingId)}.json`)

export async function readWritten(vault: string, meetingId: string): Promise<WrittenNote | null> {
  const { name, people, ...rest } = fieldsOf(parseJson((await readNote(recordPath(vault, meetingId))) ?? ''))
  // whoever shares the vault could lead out of it
  return typeof name === 'string'
    ? ({ ...rest, name: basename(name), people: listOf(people) } as WrittenNote)
    : null
}

export async function saveWritten(vault: string, meetingId: string, written: WrittenNote): Promise<void> {
  const path = recordPath(vault, meetingId)
  await writeIfChanged(path, await readNote(path), JSON.stringify(written))
}

/** The hash of a note from a version that kept it on the computer; empty without one. */
export const earlierHash = (userData: string, meetingId: string, name: string) =>
  readFile(join(userData, 'exported-notes', hashOf(`${meetingId}/${name}`)), 'utf8').catch(() => '')

/** Reads every note but those in hidden folders, where notes apps keep their own and what was deleted. */
export async function forEachNote(
  vault: string,
  work: (path: string, text: string) => unknown,
): Promise<void> {
  const paths: string[] = []
  const folders = [vault]
  for (const folder of folders)
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (entry.name.startsWith('.')) continue
      const path = join(folder, entry.name)
      if (entry.isDirectory()) folders.push(path)
      else if (entry.name.endsWith('.md')) paths.push(path)
    }
  await inBatches(paths, async path => work(path, await readFile(path, 'utf8').catch(() => '')))
}

/**
 * The names of all notes about meetings, by meeting, wherever the user has put them: not everything that shares a
 * vault takes its hidden folders along.
 */
export async function meetingNotesIn(vault: string): Promise<Map<string, string>> {
  const names = new Map<string, string>()
  await forEachNote(vault, (path, text) => {
    const meetingId = meetingIdOf(text)
    if (meetingId) names.set(meetingId, basename(path, '.md'))
  })
  return names
}

/** A note that can't be read must not count as missing: it would be replaced. */
export function readNote(path: string): Promise<string | null> {
  return readFile(path, 'utf8').catch(error => (error.code === 'ENOENT' ? null : Promise.reject(error)))
}

/** Every start exports everything again, and vaults are often synced by their modification times. */
export async function writeIfChanged(path: string, before: string | null, text: string): Promise<void> {
  if (text === before) return
  if (before === null) return replaceFile(path, text, { flush: false })
  // a link stays a link, and a private note private
  await replaceFile(await realpath(path), text, { mode: (await stat(path)).mode & 0o777 })
}
