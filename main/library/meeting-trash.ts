import { cp, mkdir, rename, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { TrashListItem } from '../../bridge/trash.ts'
import { DAY_MS } from '../../common/clock.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { isRecord, messageOf } from '../../common/values.ts'
import { checkedAccountId } from '../basics/account-scope.ts'
import { readJsonFile, replaceJsonFile } from '../basics/atomic-file.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import { mainText } from '../texts/main-text.ts'
import { diskAway, exists, readMetadata, removeMeetingFiles, TRASH_FOLDER } from './meeting-folder.ts'
import type { RecordingService } from './recording-service.ts'

const TRASH_DAYS = 30

interface TrashEntry extends Omit<TrashListItem, 'days_left'> {
  trash_path: string
  original_path: string
  /** The row that the meeting had in the list. */
  item: MeetingIndexEntry
  reason: 'deleted-elsewhere'
  /** By the clock of the device that deleted it. */
  deleted_at?: string
  /** Its folder is on the way in or out. After a start this tells that a crash came in between. */
  moving?: 'in' | 'out'
}

type CloudRestore = (meetingId: string, deletedAt?: string) => Promise<void>

/**
 * Keeps meetings that were deleted on another device for 30 days, in a folder of the save folder. Every account
 * has its own manifest of them. One operation runs at a time, and what a crash cut off is ended by the next.
 */
export class MeetingTrash {
  readonly #userData: string
  readonly #library: RecordingService
  readonly #lock = new KeyedLock()
  #cloudRestore: CloudRestore | null = null

  constructor(userData: string, library: RecordingService) {
    this.#userData = userData
    this.#library = library
  }

  /** Sets what makes the meeting's row in the cloud count as not deleted. */
  setCloudRestore(restore: CloudRestore): void {
    this.#cloudRestore = restore
  }

  /** Returns the ids of the meetings that were moved. */
  async moveToTrash(
    meetingIds: readonly string[],
    now = new Date(),
    deletedAt: ReadonlyMap<string, string> = new Map(),
  ): Promise<string[]> {
    const moved: string[] = []
    if (meetingIds.length === 0) return moved
    await this.#withManifest(async manifest => {
      for (const id of meetingIds) {
        if (manifest.entries.some(entry => entry.id === id)) continue
        const isMoved = await this.#library.withMeetingLock(id, async () => {
          const item = await this.#library.findMeeting(id)
          return item !== null && this.#moveIn(manifest, item, now, deletedAt.get(id))
        })
        if (isMoved) moved.push(id)
      }
    })
    return moved
  }

  async list(now = new Date()): Promise<TrashListItem[]> {
    await this.purgeExpired(now)
    const entries = (await this.#withManifest(async manifest => manifest.entries)) ?? []
    return entries
      .toSorted((a, b) => (a.trashed_at < b.trashed_at ? 1 : -1))
      .map(({ id, title, date, trashed_at, expires_at }) => {
        const days = Math.ceil((Date.parse(expires_at) - now.getTime()) / DAY_MS)
        return { id, title, date, trashed_at, expires_at, days_left: Math.max(0, days || 0) }
      })
  }

  /** Deletes for good what has been here long enough; returns how many meetings that were. */
  async purgeExpired(now = new Date()): Promise<number> {
    const purge = async (manifest: Manifest) => {
      const expired = manifest.entries.filter(entry => Date.parse(entry.expires_at) <= now.getTime())
      let count = 0
      for (const entry of expired) {
        if (await this.#isAway(entry)) continue
        try {
          await removeMeetingFiles(entry.trash_path)
          await replaceEntry(manifest, entry, null)
          await dropEmptyTrashRoot(entry)
          count += 1
        } catch (error) {
          console.warn('[Trash] could not remove expired', entry.id, messageOf(error))
        }
      }
      return count
    }
    return (await this.#withManifest(purge)) ?? 0
  }

  /** Brings the meeting back, in the cloud first. Without its folder, the next pull does. */
  async restore(meetingId: string): Promise<void> {
    const isSignedIn = await this.#withManifest(async manifest => {
      const entry = await this.#reachableEntry(manifest, meetingId)
      if (!entry) throw new Error(mainText('trash.notInTrash'))
      if (!this.#cloudRestore) throw new Error(mainText('trash.restoreUnavailable'))
      await this.#cloudRestore(meetingId, entry.deleted_at)
      await this.#bringBack(manifest, entry)
      return true
    })
    if (!isSignedIn) throw new Error(mainText('trash.signInToRestore'))
  }

  /** The "synced_at" of a meeting in the trash, and when it was deleted; undefined when it isn't there. */
  async versionOf(meetingId: string): Promise<{ syncedAt?: string; deletedAt?: string } | undefined> {
    const read = async ({ entries }: Manifest) => {
      const entry = entries.find(({ id }) => id === meetingId)
      const metadata = entry && (await readMetadata(entry.trash_path))
      return entry && { syncedAt: metadata?.synced_at, deletedAt: entry.deleted_at }
    }
    return (await this.#withManifest(read)) ?? undefined
  }

  /** For a meeting that another device restored; false when it isn't here. */
  async takeBack(meetingId: string): Promise<boolean> {
    const take = async (manifest: Manifest) => {
      const entry = await this.#reachableEntry(manifest, meetingId)
      return entry !== undefined && this.#bringBack(manifest, entry)
    }
    return (await this.#withManifest(take)) ?? false
  }

  /** Fails while the disk with the trash is away: nobody knows then whether the folder was removed. */
  async #reachableEntry(manifest: Manifest, meetingId: string): Promise<TrashEntry | undefined> {
    const entry = manifest.entries.find(({ id }) => id === meetingId)
    if (entry && (await this.#isAway(entry))) throw diskAway(saveFolderOf(entry))
    return entry
  }

  /** Whether the disk with the trash isn't connected. */
  async #isAway({ trash_path }: TrashEntry): Promise<boolean> {
    const root = dirname(trash_path)
    return !(await exists(root)) && !(await this.#library.isFolderGone(root))
  }

  /** Takes the meeting out of the trash; false when its folder was removed. */
  async #bringBack(manifest: Manifest, entry: TrashEntry): Promise<boolean> {
    if (!(await exists(entry.trash_path))) {
      await replaceEntry(manifest, entry, null)
      return false
    }
    const leaving = await this.#library.withFolderNameLock(() => this.#moveOut(manifest, entry))
    await this.#library.reattachMeeting({ ...entry.item, folder_path: leaving.original_path })
    await replaceEntry(manifest, leaving, null)
    await dropEmptyTrashRoot(entry)
    console.log('[Trash] restored', entry.id)
    return true
  }

  async #moveIn(
    manifest: Manifest,
    item: MeetingIndexEntry,
    now: Date,
    deleted_at?: string,
  ): Promise<boolean> {
    const { id, title, date, folder_path } = item
    // it stays in the list until its disk is back
    if (!(await exists(folder_path)) && !(await this.#library.isFolderGone(folder_path))) return false
    // a deletion leaves what the user added, also where computers share the folder, and copies that were only found
    const isThere = !item.found && (await exists(join(folder_path, 'metadata.json')))
    const root = join(await this.#library.ensureSaveDirectory(), TRASH_FOLDER)
    const entry: TrashEntry = {
      id,
      title,
      date,
      trashed_at: now.toISOString(),
      expires_at: new Date(now.getTime() + TRASH_DAYS * DAY_MS).toISOString(),
      trash_path: await uniquePath(join(root, trashFolderName(folder_path, id))),
      original_path: folder_path,
      item,
      reason: 'deleted-elsewhere',
      deleted_at,
    }
    const coming: TrashEntry = { ...entry, moving: 'in' }
    await replaceEntry(manifest, null, coming)
    try {
      if (isThere) await moveFolder(folder_path, entry.trash_path)
    } catch (error) {
      console.warn('[Trash] could not move', id, messageOf(error))
      await replaceEntry(manifest, coming, null)
      return false
    }
    await this.#library.detachMeeting(id)
    await replaceEntry(manifest, coming, entry)
    console.log('[Trash] deleted on another device, moved to the Tavrine trash:', id)
    return true
  }

  /** Returns the entry with the place that the folder went to. */
  async #moveOut(manifest: Manifest, entry: TrashEntry): Promise<TrashEntry> {
    const before = dirname(entry.original_path)
    const parent = (await exists(before)) ? before : saveFolderOf(entry)
    const original_path = await uniquePath(join(parent, basename(entry.original_path)))
    const leaving: TrashEntry = { ...entry, original_path, moving: 'out' }
    await replaceEntry(manifest, entry, leaving)
    try {
      await moveFolder(entry.trash_path, original_path)
    } catch (error) {
      await replaceEntry(manifest, leaving, entry)
      throw error
    }
    return leaving
  }

  /** Runs with the account's manifest, after every other operation; null without an account. */
  #withManifest<T>(work: (manifest: Manifest) => Promise<T>): Promise<T | null> {
    return this.#lock.run('trash', async () => {
      const userId = this.#library.libraryUserId()
      if (!userId) return null
      const path = join(this.#userData, `meeting-trash-${checkedAccountId(userId)}.json`)
      const manifest = { path, entries: (await readJsonFile(path, isManifest)) ?? [] }
      for (const entry of manifest.entries) {
        if (entry.moving) await this.#endMove(manifest, entry)
        else await this.#followMoved(manifest, entry)
      }
      return work(manifest)
    })
  }

  /** The trash goes along when the user moves the save folder. */
  async #followMoved(manifest: Manifest, entry: TrashEntry): Promise<void> {
    const trash_path = join(this.#library.getSavePath(), TRASH_FOLDER, basename(entry.trash_path))
    if (trash_path === entry.trash_path || (await exists(entry.trash_path))) return
    if ((await readMetadata(trash_path))?.meeting_id === entry.id)
      await replaceEntry(manifest, entry, { ...entry, trash_path })
  }

  /** A folder appears at its new place whole, so if the meeting is there, the move was as good as done. */
  async #endMove(manifest: Manifest, { moving, ...entry }: TrashEntry): Promise<void> {
    const places = [entry.original_path, entry.trash_path] as const
    const [from, to] = moving === 'in' ? places : [places[1], places[0]]
    const holdsIt = async (folder: string) => (await readMetadata(folder))?.meeting_id === entry.id
    const isLeft = await exists(from)
    // another meeting may have taken the free name since
    const isDone = (await holdsIt(to)) || (!isLeft && (await exists(to)))
    // neither is there while their disk isn't connected
    if (!isDone && !isLeft) return
    if (isDone && (await holdsIt(from))) await removeMeetingFiles(from)
    for (const part of places.map(partOf)) await rm(part, { recursive: true, force: true })
    if (isDone && moving === 'in') await this.#library.detachMeeting(entry.id)
    if (isDone && moving === 'out') await this.#library.reattachMeeting({ ...entry.item, folder_path: to })
    const isInTrash = isDone === (moving === 'in')
    await replaceEntry(manifest, entry, isInTrash ? entry : null)
  }
}

/** The file that knows what is in the trash and where it came from; written anew with every change. */
interface Manifest {
  path: string
  entries: TrashEntry[]
}

/** Null in place of the first adds an entry, in place of the second it removes one. */
async function replaceEntry(
  manifest: Manifest,
  before: Pick<TrashEntry, 'id'> | null,
  after: TrashEntry | null,
): Promise<void> {
  const entries = manifest.entries.flatMap(entry => (entry.id === before?.id ? (after ?? []) : entry))
  if (!before && after) entries.push(after)
  await replaceJsonFile(manifest.path, entries, { backup: true })
  manifest.entries = entries
}

function isManifest(value: unknown): value is TrashEntry[] {
  return Array.isArray(value) && value.every(entry => isRecord(entry) && typeof entry.id === 'string')
}

function trashFolderName(folderPath: string, meetingId: string): string {
  const name = folderPath.split(/[/\\]/).findLast(Boolean) ?? 'Tavrine_Meeting'
  return `${name}__${meetingId.slice(0, 8)}`
}

async function uniquePath(path: string): Promise<string> {
  if (!(await exists(path))) return path
  for (let n = 2; n <= 999; n++) if (!(await exists(`${path} (${n})`))) return `${path} (${n})`
  return `${path} (${Date.now()})`
}

async function moveFolder(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true })
  try {
    await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    const part = partOf(to)
    try {
      await rm(part, { recursive: true, force: true })
      await cp(from, part, { recursive: true, errorOnExist: true, force: false, preserveTimestamps: true })
      await rename(part, to)
    } catch (copyError) {
      await rm(part, { recursive: true, force: true }).catch(() => {})
      throw copyError
    }
    await rename(from, partOf(from))
    // what the user added meanwhile
    await cp(partOf(from), to, { recursive: true, force: false, preserveTimestamps: true })
    await rm(partOf(from), { recursive: true, force: true })
  }
}

/** The name of a folder that isn't whole: still being copied, or already being deleted. */
function partOf(path: string): string {
  return `${path}.part`
}

/** The save folder of the time when the meeting came here. */
function saveFolderOf({ trash_path }: TrashEntry): string {
  return dirname(dirname(trash_path))
}

async function dropEmptyTrashRoot({ trash_path }: TrashEntry): Promise<void> {
  await rmdir(dirname(trash_path)).catch(() => {})
}
