import { mkdir, readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { MeetingEvent, MeetingIndexEntry, MeetingOwner } from '../../common/meeting.ts'
import { type Replacement, removeLeftovers, replaceFiles } from '../basics/atomic-file.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import { Listeners } from '../basics/listeners.ts'
import { mainText } from '../texts/main-text.ts'
import { changedElsewhere } from './edit-meeting.ts'
import { type Change, InterruptedChanges } from './interrupted-changes.ts'
import {
  checkConnected,
  exists,
  indexEntry,
  isGone,
  readMetadata,
  removeMeetingFiles,
} from './meeting-folder.ts'
import { MeetingIndex } from './meeting-index.ts'

type UserId = string | null

export interface Edit {
  files: Replacement[]
  row?: Partial<MeetingIndexEntry>
  /** Nothing that the user's other devices need. */
  isLocalOnly?: boolean
  changed?: ChangedParts
}

export interface ChangedParts {
  /** Named as in `PartVersions`; all of them unless given. */
  parts?: string[]
  /** The application did it by itself, so it must not beat what a user did on another device. */
  isAutomatic?: boolean
}

export type ChangeHook = (
  meetingId: string,
  ownerUserId: UserId,
  kind: 'edit' | 'delete',
  changed?: ChangedParts,
) => Promise<void>

/**
 * Which meetings the open account has, and where their folders are. Every change of a meeting goes through
 * here: one at a time, and with a note on disk, so that the next start finishes or undoes what a crash cut off.
 * A folder holds a meeting from the moment its "metadata.json" is there, which is therefore written last and
 * deleted first.
 */
export class MeetingRegister {
  readonly index: MeetingIndex
  readonly #changes: InterruptedChanges
  readonly #lock = new KeyedLock()
  readonly #names = new KeyedLock()
  readonly #listeners = new Listeners<MeetingEvent>('library')
  readonly subscribe = this.#listeners.add
  userId: UserId = null
  email: string | null = null
  /** Runs before a change is written, so that no crash can come between the change and its push. */
  beforeChange: ChangeHook = async () => {}
  /** Runs before a meeting's files go, which may be long after its deletion. */
  beforeRemoval: (folder: string, ownerUserId: UserId) => Promise<void> = async () => {}

  constructor(userData: string, saveFolder: () => string) {
    this.index = new MeetingIndex(userData, saveFolder, userId => this.ownerOf(userId))
    this.#changes = new InterruptedChanges(userData)
  }

  ownerOf(userId: UserId): MeetingOwner {
    return userId && userId === this.userId && this.email
      ? { user_id: userId, email: this.email }
      : { user_id: userId }
  }

  emit(...event: MeetingEvent): void {
    this.#listeners.tell(...event)
  }

  /** The meeting's row; a folder that the user renamed or moved is found again by what it holds. */
  async find(meetingId: string, userId = this.userId): Promise<MeetingIndexEntry | null> {
    const entries = await this.index.loadIndex(userId)
    const row = entries.find(({ id }) => id === meetingId)
    if (!row || (await exists(row.folder_path))) return row ?? null
    const moved = await this.index.followMoved(userId, dirname(row.folder_path))
    return { ...row, folder_path: moved.get(meetingId) ?? row.folder_path }
  }

  /** Null unless the meeting is in that account's list and has its transcript. */
  async savedFolder(meetingId: string, userId: UserId): Promise<string | null> {
    const folder = (await this.find(meetingId, userId))?.folder_path
    return folder && (await exists(join(folder, 'transcript.json'))) ? folder : null
  }

  /**
   * Replaces files of a meeting and fields of its row: all that `plan` names, or nothing when that fails. False
   * when the meeting isn't in the list; `otherwise` is done instead.
   */
  edit(
    meetingId: string,
    plan: (folder: string) => Edit | Promise<Edit>,
    otherwise?: () => Promise<void>,
  ): Promise<boolean> {
    const userId = this.userId
    return this.withMeetingLock(meetingId, async () => {
      const folder = (await this.find(meetingId, userId))?.folder_path
      if (!folder) {
        await otherwise?.()
        return false
      }
      await checkConnected(folder)
      if (!(await exists(folder))) throw new Error(mainText('errors.meetingNotFound'))
      const { files: planned, row: patch, isLocalOnly, changed } = await plan(folder)
      const files = [...(await changedElsewhere(folder, planned)), ...planned]
      if (files.length && !isLocalOnly) await this.beforeChange(meetingId, userId, 'edit', changed)
      await this.#changes.note({ meetingId, ownerUserId: userId, folder, kind: 'edit' })
      if (patch) await this.index.patchIndexEntry(userId, meetingId, patch, files)
      else await replaceFiles(files)
      await this.#changes.forget(meetingId)
      return true
    })
  }

  /**
   * Removes a meeting with its files, also on a disk too full for a new list: they make room first. Returns what the
   * user should know: files that would not go, or whose disk is away, are tried again at the next start.
   */
  remove(meetingId: string): Promise<string | null> {
    const userId = this.userId
    return this.withMeetingLock(meetingId, async () => {
      const folder = (await this.find(meetingId, userId))?.folder_path
      await this.beforeChange(meetingId, userId, 'delete')
      const isRemoved = !folder || (await this.#startRemoval(meetingId, userId, folder))
      await this.removeRow(meetingId, userId)
      if (isRemoved) await this.#changes.forget(meetingId)
      // in an empty save folder nothing may be left after all
      if (!folder || !((await exists(folder)) || (!isRemoved && !(await exists(dirname(folder))))))
        return null
      return mainText(isRemoved ? 'errors.otherFilesKept' : 'errors.filesLeftBehind', { folder })
    })
  }

  async #startRemoval(meetingId: string, ownerUserId: UserId, folder: string): Promise<boolean> {
    await this.#changes.note({ meetingId, ownerUserId, folder, kind: 'delete' })
    try {
      return await this.#removeFolder(meetingId, ownerUserId, folder)
    } catch (error) {
      // the meeting is as it was, and the next start must not delete it
      await this.#changes.forget(meetingId)
      // nor may the next sync
      await this.beforeChange(meetingId, ownerUserId, 'edit', { parts: [] })
      throw error
    }
  }

  /** False while files of the meeting are, or may be, left. */
  async #removeFolder(meetingId: string, ownerUserId: UserId, folder: string): Promise<boolean> {
    if (!(await exists(folder))) return isGone(folder)
    // older builds could put two meetings into one folder
    if (((await readMetadata(folder))?.meeting_id ?? meetingId) !== meetingId) return true
    await this.beforeRemoval(folder, ownerUserId)
    await rm(join(folder, 'metadata.json'), { force: true })
    // without its metadata the meeting can't be opened, so it leaves the list in any case
    return removeMeetingFiles(folder).then(
      () => true,
      () => false,
    )
  }

  /** When every change that has begun is on disk. */
  idle(): Promise<void> {
    return this.#lock.idle()
  }

  /** Runs while nothing else happens to the meeting. */
  withMeetingLock<T>(meetingId: string, work: () => Promise<T>): Promise<T> {
    return this.#lock.run(meetingId, work)
  }

  /** Has a meeting written into its own folder. A new folder goes again when the work fails. */
  async fillFolder(
    meetingId: string,
    ownerUserId: UserId,
    wanted: string,
    work: (folder: string) => Promise<void>,
  ): Promise<string> {
    // its disk may have gone away in the middle of an earlier try, with what that had written
    const cutOff = await this.#changes.read(meetingId)
    if (cutOff) await this.#settle(cutOff).catch(() => {})
    const { folder, isNew } = await this.#ownFolder(meetingId, ownerUserId, wanted)
    try {
      await work(folder)
    } catch (error) {
      if (isNew) await removeMeetingFiles(folder).catch(() => {})
      throw error
    }
    await this.#changes.forget(meetingId)
    return folder
  }

  /** Two meetings may begin in the same minute and want the same name: the later one gets a number. */
  async #ownFolder(meetingId: string, ownerUserId: UserId, wanted: string) {
    const note = (folder: string, kind: Change['kind']) =>
      this.#changes.note({ meetingId, ownerUserId, folder, kind })
    const row = await this.find(meetingId, ownerUserId)
    if (row) await checkConnected(row.folder_path)
    if (row && (await exists(row.folder_path))) {
      await note(row.folder_path, 'edit')
      return { folder: row.folder_path, isNew: false }
    }
    return this.withFolderNameLock(async () => {
      let folder = wanted
      for (let n = 2; await exists(folder); n++) folder = `${wanted}_${n}`
      await note(folder, 'save')
      await mkdir(folder, { mode: 0o700 })
      return { folder, isNew: true }
    })
  }

  /** Lists a meeting that has its folder already, whose name begins with the wanted one; returns the folder. */
  takeFolderIn(meetingId: string, ownerUserId: UserId, wanted: string): Promise<string | null> {
    return this.withMeetingLock(meetingId, async () => {
      const names = await readdir(dirname(wanted))
      for (const name of names.filter(name => name.startsWith(basename(wanted))).sort()) {
        const folder = join(dirname(wanted), name)
        const metadata = await readMetadata(folder)
        if (metadata?.meeting_id !== meetingId) continue
        await this.index.addToIndex({ ...indexEntry(metadata, folder), found: true }, ownerUserId)
        await this.#changes.forget(meetingId)
        return folder
      }
      return null
    })
  }

  /** Lists the account's meetings that are in the save folder, such as those of an earlier computer. */
  async takeFoundIn(): Promise<void> {
    const { userId } = this
    for (const id of await this.index.listFound(userId, () => this.#changes.meetingIds())) {
      // there may be hundreds, and others want the main loop too
      await setImmediate()
      if (this.userId === userId) this.emit('materialized', id)
    }
  }

  /** Whoever looks for a free folder name takes it before the next one looks. */
  withFolderNameLock<T>(work: () => Promise<T>): Promise<T> {
    return this.#names.run('names', work)
  }

  /** Finishes or undoes every change that a crash cut off; returns whether some have to wait. */
  async settleInterruptedChanges(): Promise<boolean> {
    for (const meetingId of await this.#changes.meetingIds()) {
      await this.withMeetingLock(meetingId, async () => {
        // an empty note was cut off itself, before its change began
        const change = await this.#changes.read(meetingId)
        if (!change || (await this.#settle(change))) await this.#changes.forget(meetingId)
      }).catch(error => console.warn('[Recovery] could not settle a change of', meetingId, error))
    }
    return (await this.#changes.meetingIds()).length > 0
  }

  /** False when it has to be tried again, such as while the disk with the folder isn't there. */
  async #settle({ meetingId, ownerUserId, folder, kind }: Change): Promise<boolean> {
    const row = await this.find(meetingId, ownerUserId)
    if (kind === 'delete') {
      if (row?.folder_path === folder) {
        await this.removeRow(meetingId, ownerUserId)
        this.emit('deleted', meetingId)
      }
      return this.#removeFolder(meetingId, ownerUserId, folder)
    }
    if (!(await exists(folder))) return isGone(folder)
    await removeLeftovers(folder)
    if (await exists(join(folder, 'metadata.json'))) {
      const metadata = await readMetadata(folder)
      if (metadata?.meeting_id !== meetingId) return true
      const entry = indexEntry(metadata, folder)
      if (row) {
        await this.index.patchIndexEntry(ownerUserId, meetingId, { ...entry, created_at: row.created_at })
      } else if (kind === 'save') {
        const created_at = entry.created_at ?? new Date().toISOString()
        await this.index.addToIndex({ ...entry, created_at }, ownerUserId)
        this.emit('saved', meetingId)
      }
    } else if (kind === 'save') {
      await removeMeetingFiles(folder)
    }
    return true
  }

  async removeRow(meetingId: string, userId: UserId): Promise<void> {
    await this.index.updateIndex(userId, entries => {
      const others = entries.filter(({ id }) => id !== meetingId)
      return others.length < entries.length && others
    })
  }
}
