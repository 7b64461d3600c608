import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { readRecord } from './meeting-folder.ts'
import { isValidMeetingId } from './meeting-id.ts'

export interface Change {
  meetingId: string
  /** The account in whose list the meeting stands. */
  ownerUserId: string | null
  folder: string
  /** A save brings the folder into being, a deletion ends it; an edit does neither. */
  kind: 'save' | 'edit' | 'delete'
}

/**
 * A note on disk for every change of a meeting that is under way. One that is still there when the application
 * starts belongs to a change that a crash interrupted, and says where to look.
 */
export class InterruptedChanges {
  readonly #folder: string

  constructor(userData: string) {
    this.#folder = join(userData, 'meeting-changes')
  }

  /** A note that can't be written must not keep the change from happening. */
  async note(change: Change): Promise<void> {
    try {
      await mkdir(this.#folder, { recursive: true })
      await writeFile(this.#path(change.meetingId), JSON.stringify(change))
    } catch (error) {
      console.warn('[RecordingService] a change goes on without its note:', error)
    }
  }

  async forget(meetingId: string): Promise<void> {
    await rm(this.#path(meetingId), { force: true }).catch(() => {})
  }

  async meetingIds(): Promise<string[]> {
    const names = await readdir(this.#folder).catch(() => [])
    return names.map(name => name.replace(/\.json$/, '')).filter(isValidMeetingId)
  }

  /** Null when the change has ended since, or the crash came before the note was written. */
  read(meetingId: string): Promise<Change | null> {
    return readRecord<Change>(this.#path(meetingId))
  }

  #path(meetingId: string): string {
    return join(this.#folder, `${meetingId}.json`)
  }
}
