import { readdir, rename, rmdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import { sameAddress } from '../../common/auth.ts'
import type {
  MeetingIndexEntry,
  MeetingMetadata,
  MeetingOwner,
  TranscriptFile,
} from '../../common/meeting.ts'
import { isRecord } from '../../common/values.ts'
import { keepCopy, type Replacement, readJson, readJsonFile, replaceFiles } from '../basics/atomic-file.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import { SingleFlight } from '../basics/single-flight.ts'
import {
  exists,
  indexEntry,
  isGone,
  leftCopies,
  readable,
  readMetadata,
  readRecord,
  removeLeftCopies,
  TRASH_FOLDER,
} from './meeting-folder.ts'
import { isValidMeetingId } from './meeting-id.ts'

type Entries = MeetingIndexEntry[]
type UserId = string | null

const LEGACY_INDEX = 'meetings-index.json'
const LIST_NAME = /^meetings-index-.+\.json$/
const TRASH_LIST_NAME = /^meeting-trash-.+\.json$/
/** How many files are read at once when many folders are looked through. */
const BATCH = 64
/** After this long, a drive that is shared with other computers has brought a folder's other small files, too. */
const SETTLED_MS = 10_000
/** Meetings may lie in the save folder itself, below a year, and below a month of it. */
const SORTED_DEPTH = 3

/**
 * The lists of meetings, one file an account; null is the list of whoever isn't signed in. Reading takes no
 * lock, because a file is always replaced whole. Changes of one list run one after the other, and each starts
 * from a sound list: a damaged one is mended first, from its last copy and from the meeting folders themselves.
 */
export class MeetingIndex {
  readonly #userData: string
  readonly #saveFolder: () => string
  readonly #ownerOf: (userId: UserId) => MeetingOwner
  readonly #lock = new KeyedLock()
  readonly #followed = new SingleFlight<Map<string, string>>()
  /** Every request for a meeting looks it up, and parsing thousands of rows each time adds up to minutes. */
  #cache: { version: string; entries: Entries } | null = null

  constructor(userData: string, saveFolder: () => string, ownerOf: (userId: UserId) => MeetingOwner) {
    this.#userData = userData
    this.#saveFolder = saveFolder
    this.#ownerOf = ownerOf
  }

  indexPath(userId: UserId): string {
    return join(this.#userData, `meetings-index-${userId || 'anonymous'}.json`)
  }

  async loadIndex(userId: UserId): Promise<Entries> {
    const stored = await this.#read(this.indexPath(userId))
    return stored ?? this.#lock.run(userId || 'anonymous', () => this.#readIndexLocked(userId))
  }

  /**
   * Stores what `change` makes of the list, unless it answers false; returns the list as it then is. `files` of a
   * meeting are replaced with it: all of it, or nothing on failure.
   */
  updateIndex(
    userId: UserId,
    change: (entries: Entries) => Entries | false | Promise<Entries | false>,
    files: Replacement[] = [],
  ): Promise<Entries> {
    return this.#lock.run(userId || 'anonymous', async () => {
      const entries = await this.#readIndexLocked(userId)
      const changed = await change(entries)
      if (changed) await this.#write(changed, userId, files)
      else await replaceFiles(files)
      return changed || entries
    })
  }

  /** Puts the row first, in place of an older one of the same meeting. */
  async addToIndex(entry: MeetingIndexEntry, userId: UserId): Promise<void> {
    await this.updateIndex(userId, entries => [entry, ...entries.filter(({ id }) => id !== entry.id)])
  }

  /** Changes fields of a meeting's row. */
  async patchIndexEntry(
    userId: UserId,
    meetingId: string,
    patch: Partial<MeetingIndexEntry>,
    files?: Replacement[],
  ): Promise<void> {
    const patched = (entries: Entries) => {
      const entry = entries.find(({ id }) => id === meetingId)
      const isChanged = entry && JSON.stringify({ ...entry, ...patch }) !== JSON.stringify(entry)
      return isChanged ? entries.map(each => (each === entry ? { ...entry, ...patch } : each)) : false
    }
    await this.updateIndex(userId, patched, files)
  }

  /**
   * Lists meetings whose folder has left `parent` where they are now: under another name, or in the save folder. All
   * in one pass, since who moves one of them mostly moves many. Returns their folders.
   */
  followMoved(userId: UserId, parent: string): Promise<Map<string, string>> {
    return this.#followed.run(JSON.stringify([userId, parent]), async () => {
      const entries = await this.loadIndex(userId)
      const rows = new Map(entries.map(row => [row.id, row]))
      const moved = new Map<string, string>()
      for (const place of new Set([parent, this.#saveFolder()])) {
        const folders = await unlistedFolders(place, entries)
        for (const [i, metadata] of (await inBatches(folders, readMetadata)).entries()) {
          const row = rows.get(metadata?.meeting_id ?? '')
          if (row && !moved.has(row.id) && !(await exists(row.folder_path))) moved.set(row.id, folders[i]!)
        }
      }
      const follow = (row: MeetingIndexEntry) => ({
        ...row,
        folder_path: moved.get(row.id) ?? row.folder_path,
      })
      if (moved.size) await this.updateIndex(userId, latest => latest.map(follow))
      return moved
    })
  }

  /**
   * Lists the account's meetings that are in its save folder, but in neither its list nor its trash: they came from
   * another computer, or back from a backup. Returns their ids. Whoever changes the `busyIds` lists those.
   */
  async listFound(userId: UserId, busyIds: () => Promise<string[]>): Promise<string[]> {
    const owner = this.#ownerOf(userId)
    const saveFolder = this.#saveFolder()
    const hasList = await exists(this.indexPath(userId))
    // without a list, this makes it from the folders
    const entries = await this.loadIndex(userId)
    const folders = await unlistedFolders(saveFolder, entries)
    const rows = await newRows(folders, entries, metadata => isOwnedBy(metadata, owner))
    const trashed = await readIndexFile(join(this.#userData, `meeting-trash-${userId}.json`))
    const others = new Set([...(trashed ?? []).map(({ id }) => id), ...(await busyIds())])
    let found = rows.filter(({ id }) => !others.has(id))
    if (found.length) {
      await this.updateIndex(userId, latest => {
        const listed = new Set(latest.map(({ id }) => id))
        found = found.filter(({ id }) => !listed.has(id))
        return [...found, ...latest]
      })
    }
    return [...(hasList ? [] : entries), ...found].map(({ id }) => id)
  }

  /** Removes folders with nothing but copies of transcripts whose meetings are in no account's list or trash. */
  async removeLeftCopies(): Promise<void> {
    const names = await readdir(this.#userData)
    const read = (pattern: RegExp) =>
      inBatches(
        names.filter(name => pattern.test(name)),
        name => readIndexFile(join(this.#userData, name)),
      )
    const lists = await read(LIST_NAME)
    const known = [...lists, ...(await read(TRASH_LIST_NAME))]
    // nobody knows what a damaged list had
    if (!lists.length || known.includes(null)) return
    const entries = lists.flatMap(rows => rows ?? [])
    const ids = new Set(known.flatMap(rows => rows ?? []).map(({ id }) => id))
    const listed = new Set(entries.map(row => row.folder_path))
    const folders = await unlistedFolders(this.#saveFolder(), entries)
    for (const parent of new Set([this.#saveFolder(), ...[...listed].map(dirname)])) {
      folders.push(...(await foldersIn(parent)).filter(folder => !listed.has(folder)))
      folders.push(...(await foldersIn(join(parent, TRASH_FOLDER))))
    }
    // a folder of another name is the user's own
    const ours = folders.filter(folder => basename(folder).startsWith('Tavrine_Meeting_'))
    for (const folder of new Set(ours)) {
      if (!(await leftCopies(folder)).length) continue
      const age = Date.now() - (await stat(folder)).mtimeMs
      if (age < SETTLED_MS) await sleep(SETTLED_MS - Math.max(0, age), undefined, { ref: false })
      const copies = await leftCopies(folder)
      const owners = await inBatches(
        copies,
        async copy => (await readRecord<TranscriptFile>(copy))?.meeting_id,
      )
      if (!copies.length || !owners.every(id => id && !ids.has(id))) continue
      await removeLeftCopies(folder, copies)
      if (basename(dirname(folder)) === TRASH_FOLDER) await rmdir(dirname(folder)).catch(() => {})
      console.log('[Index] removed what was left of a deleted meeting:', folder)
    }
  }

  async #write(entries: Entries, userId: UserId, files: Replacement[] = []): Promise<void> {
    const path = this.indexPath(userId)
    await keepCopy(path)
    const rows = frozen(entries)
    await replaceFiles([...files, [path, rows]])
    const version = await fileVersion(path)
    this.#cache = version ? { version, entries: rows } : null
  }

  async #read(path: string): Promise<Entries | null> {
    const version = await fileVersion(path)
    if (!version) return null
    if (this.#cache?.version === version) return [...this.#cache.entries]
    const stored = await readIndexFile(path)
    const entries = stored && frozen(stored)
    if (entries) this.#cache = { version, entries }
    return entries && [...entries]
  }

  async #readIndexLocked(userId: UserId): Promise<Entries> {
    const path = this.indexPath(userId)
    const stored = await this.#read(path)
    if (stored) return stored
    const isNew = !(await exists(path)) && !(await exists(`${path}.bak`))
    if (isNew) return (userId && (await this.#claimLegacyIndex(userId))) || this.#rebuild([], userId)

    let kept = 'none'
    const copy = await readJsonFile(path, isIndex, setAside => {
      kept = setAside
    }).catch(error => {
      console.error('[Index] could not set aside the unreadable meetings index:', error.message)
      throw error
    })
    const outcome = copy
      ? `restored the last good copy (${copy.length} meetings)`
      : 'no backup, starting empty'
    console.warn(`[Index] meetings index unreadable; ${outcome}; original kept at ${kept}`)
    return this.#rebuild(frozen(copy ?? []), userId)
  }

  /** Older builds had one list for everybody; it goes to the first account that has none of its own. */
  async #claimLegacyIndex(userId: string): Promise<Entries | null> {
    const legacy = join(this.#userData, LEGACY_INDEX)
    if (!(await exists(legacy))) return null
    try {
      await rename(legacy, this.indexPath(userId))
    } catch (error) {
      console.error('[Index] legacy index claim failed:', error)
      return null
    }
    console.log(`[Index] legacy meetings index claimed by ${userId}`)
    return this.#readIndexLocked(userId)
  }

  /**
   * The copy is one change behind, if there is one. So rows whose folder has gone since are dropped, and meetings
   * come back that have a folder but no row. Accounts may share a save folder: only what the copy had, or what names
   * this one, is taken.
   */
  async #rebuild(copy: Entries, userId: UserId): Promise<Entries> {
    const areGone = await inBatches(copy, row => isGone(row.folder_path))
    const rows = copy.filter((_, i) => !areGone[i])
    // in older builds all accounts shared a save folder, which this one may no longer have
    const lists = (await readdir(this.#userData).catch(() => [])).filter(name => LIST_NAME.test(name))
    const others = await inBatches(lists, name => readIndexFile(join(this.#userData, name)))
    const listedFolders = [...copy, ...others.flatMap(rows => rows ?? [])].map(row => row.folder_path)
    const parents = new Set([this.#saveFolder(), ...listedFolders.map(dirname)])
    const folders: string[] = []
    for (const parent of parents) folders.push(...(await unlistedFolders(parent, rows)))
    const owner = this.#ownerOf(userId)
    const listed = new Set(copy.map(({ id }) => id))
    const isOurs = (metadata: MeetingMetadata) =>
      listed.has(metadata.meeting_id) || isOwnedBy(metadata, owner)
    const found = await newRows(folders, rows, isOurs)
    if (found.length) console.warn(`[Index] ${found.length} meetings came back from their folders`)
    const entries = [...found, ...rows]
    // also an empty list, or every reader would look through the folders again
    if (entries.length || folders.length || copy.length) await this.#write(entries, userId)
    return entries
  }
}

/** Runs the work on many things, a batch at a time. */
export async function inBatches<T, R>(items: readonly T[], work: (item: T) => R | Promise<R>): Promise<R[]> {
  const results: R[] = []
  for (let i = 0; i < items.length; i += BATCH) {
    results.push(...(await Promise.all(items.slice(i, i + BATCH).map(work))))
  }
  return results
}

/**
 * Also in folders into which the user sorted meetings. The first made comes first, so that a meeting, also a moved one,
 * comes before copies of it.
 */
async function unlistedFolders(parent: string, entries: Entries): Promise<string[]> {
  const listed = new Set(entries.map(row => row.folder_path))
  const unlisted: Array<{ folder: string; madeAt: number }> = []
  let level = [parent]
  for (let depth = 0; depth < SORTED_DEPTH; depth++) {
    level = (await inBatches(level, foldersIn)).flat().filter(folder => !listed.has(folder))
    const madeAt = await inBatches(level, folder =>
      stat(folder).then(
        made => made.birthtimeMs,
        () => 0,
      ),
    )
    unlisted.push(...level.map((folder, i) => ({ folder, madeAt: madeAt[i]! })))
  }
  return unlisted.sort((a, b) => a.madeAt - b.madeAt).map(({ folder }) => folder)
}

/** Where drives and network shares keep what was deleted. */
const BIN = /^(?:#recycle|@recycle|\$recycle\.bin)$/i

async function foldersIn(parent: string): Promise<string[]> {
  const children = await readdir(parent, { withFileTypes: true }).catch(() => [])
  const folders = children.filter(child => child.isDirectory()).map(({ name }) => name)
  const others = folders.filter(name => name !== TRASH_FOLDER && !name.startsWith('.') && !BIN.test(name))
  return others.sort().map(name => join(parent, name))
}

/** Of several copies of a meeting, the first one counts. */
async function newRows(
  folders: readonly string[],
  listed: Entries,
  isOurs: (metadata: MeetingMetadata) => boolean,
): Promise<Entries> {
  const known = new Set(listed.map(({ id }) => id))
  const rows = await inBatches(folders, folder => entryOfFolder(folder, isOurs).catch(() => null))
  return rows.filter(row => row !== null).filter(({ id }) => !known.has(id) && known.add(id))
}

async function entryOfFolder(
  folder: string,
  isOurs: (metadata: MeetingMetadata) => boolean,
): Promise<MeetingIndexEntry | null> {
  const metadata = await readMetadata(folder)
  const isMeeting = isValidMeetingId(metadata?.meeting_id) && (await exists(join(folder, 'transcript.json')))
  return isMeeting && isOurs(metadata) ? { ...indexEntry(metadata, folder), found: true } : null
}

function isOwnedBy({ owner }: MeetingMetadata, { user_id, email }: MeetingOwner): boolean {
  if (!owner) return false
  return owner.user_id === user_id || (!!email && sameAddress(owner.email ?? null) === sameAddress(email))
}

/** Rows are shared by everybody who asks for the list. Earlier versions listed whatever a copied folder said. */
function frozen(entries: Entries): Entries {
  const sound = entries.filter(({ id }) => isValidMeetingId(id))
  // freezing thousands of copies takes longer than everything else about a change
  return sound.map(row => (Object.isFrozen(row) ? row : Object.freeze(readable(row))))
}

/** Changes whenever the file does, whoever writes it. */
function fileVersion(path: string): Promise<string | null> {
  return stat(path, { bigint: true }).then(
    ({ ino, size, mtimeNs }) => `${path} ${ino} ${size} ${mtimeNs}`,
    () => null,
  )
}

/** Null when the file is missing or damaged. */
async function readIndexFile(path: string): Promise<Entries | null> {
  try {
    const value = await readJson(path)
    // with thousands of meetings this took a while, and others want the main loop too
    await setImmediate()
    return isIndex(value) ? value : null
  } catch {
    return null
  }
}

function isIndex(value: unknown): value is Entries {
  return Array.isArray(value) && value.every(row => isRecord(row) && typeof row.id === 'string')
}
