import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { nameReplacer } from '../../../common/identity/renamed-text.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { isOwnLabel } from '../../../common/speakers/speaker-labels.ts'
import { jsonEqual, messageOf } from '../../../common/values.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { changeJsonFile, readJsonFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { isGone, readMetadata } from '../../library/meeting-folder.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { Renamed, VaultManager } from '../vault-manager.ts'

/** Each renaming is synced, exported and indexed, and the user works meanwhile. */
const PAUSE_MS = 100

interface RenamedSpeakersDeps {
  userData: string
  vault: Pick<VaultManager, 'account' | 'getStore'>
  library: Pick<
    RecordingService,
    | 'getMeetingsList'
    | 'findMeeting'
    | 'getMeetingData'
    | 'updateSpeakerLabel'
    | 'updateSummary'
    | 'editNotes'
  >
  onUpdated: (meetingIds: string[]) => void
}

/**
 * When a contact gets another name, so do the speakers in all meetings who are linked to it and have the former one, and
 * what was written about these meetings.
 * A note on disk tells the next start what is left to do.
 */
export class RenamedSpeakers {
  readonly #deps: RenamedSpeakersDeps
  readonly #lock = new KeyedLock()

  constructor(deps: RenamedSpeakersDeps) {
    this.#deps = deps
  }

  async follow(renamed: Renamed[], scope: AccountScope): Promise<void> {
    const waiting = renamed.filter(({ from }) => !isOwnLabel(from))
    if (waiting.length === 0) return
    await changeJsonFile<Renamed[]>(this.#path(scope), Array.isArray, before => [
      ...(before ?? []),
      ...waiting,
    ])
    await this.finish(scope)
  }

  /** Does what is noted. A meeting that can't be changed now is tried again at the next start. */
  finish(scope = this.#deps.vault.account()): Promise<void> {
    const path = this.#path(scope)
    return this.#lock.run(path, async () => {
      for (const renamed of (await readJsonFile<Renamed[]>(path, Array.isArray)) ?? []) {
        if (!(await this.#rename(renamed, scope))) continue
        await changeJsonFile<Renamed[]>(path, Array.isArray, before =>
          (before ?? []).filter(each => !jsonEqual(each, renamed)),
        )
      }
    })
  }

  async #rename({ id, from }: Renamed, scope: AccountScope): Promise<boolean> {
    const { vault, library, onUpdated } = this.#deps
    const formerKey = normalizeNameKey(from)
    const hadName = (row: MeetingIndexEntry) =>
      row.participants?.some(name => normalizeNameKey(name) === formerKey)
    const changed: string[] = []
    let isDone = true
    for (const row of (await library.getMeetingsList()).filter(hadName)) {
      const { folder_path } = (await library.findMeeting(row.id)) ?? row
      const metadata = await readMetadata(folder_path)
      // its disk may just not be connected
      if (!metadata && !(await isGone(folder_path))) isDone = false
      const namesakes = (metadata?.speakers ?? []).filter(
        ({ label }) => normalizeNameKey(label) === formerKey,
      )
      for (const speaker of namesakes) {
        if (speaker.entityId !== id) continue
        const { entities } = await vault.getStore(scope)
        // it may have changed again, or back
        const name = entities[id]?.name
        if (!name || name === speaker.label) continue
        scope.signal.throwIfAborted()
        try {
          // the speaker comes last: whoever has the new name is done
          if (namesakes.every(({ entityId }) => entityId === id))
            await this.#renameInTexts(row.id, speaker.label, name, Object.values(entities))
          await library.updateSpeakerLabel(row.id, speaker.id, name, id)
          changed.push(row.id)
        } catch (error) {
          console.warn('[Vault] a speaker keeps the former name for now:', row.id, messageOf(error))
          isDone = false
        }
        await sleep(PAUSE_MS, undefined, { signal: scope.signal })
      }
    }
    if (changed.length > 0) onUpdated(changed)
    return isDone
  }

  /** Without the language model. */
  async #renameInTexts(
    meetingId: string,
    from: string,
    name: string,
    contacts: Array<{ name: string }>,
  ): Promise<void> {
    const { library } = this.#deps
    const renamed = nameReplacer(from, name, contacts)
    if (!renamed) return
    const summary = (await library.getMeetingData(meetingId))?.summary ?? ''
    if (renamed(summary) !== summary) await library.updateSummary(meetingId, renamed(summary))
    await library.editNotes(meetingId, notes => {
      const text = JSON.stringify(notes)
      const changed = JSON.parse(text, (_, value) => (typeof value === 'string' ? renamed(value) : value))
      return JSON.stringify(changed) === text ? null : changed
    })
  }

  #path({ userId }: AccountScope): string {
    return join(this.#deps.userData, `contact-renames-${userId ?? 'anonymous'}.json`)
  }
}
