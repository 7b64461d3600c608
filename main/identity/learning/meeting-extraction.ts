/*
 * Learns people, organisations and facts from a meeting's transcript and writes them to the vault.
 * When the memory database is open, the meeting is handed over to it; otherwise the model is asked
 * for operations, which are filtered and applied to a draft of the current store. The attendance
 * of the named speakers is added after them in the same update. The account scope goes through
 * every step, so that an answer that arrives after a change of account is not written.
 */
import { VaultDraft } from '../../../common/identity/apply-vault-op.ts'
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingData } from '../../../common/meeting.ts'
import { isGenericSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import { type AccountScope, throwIfAccountChanged } from '../../basics/account-scope.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { transcriptText } from '../meeting-summaries.ts'
import { parseOpsArray } from '../model/model-ops.ts'
import type { VaultContext } from '../vault-context.ts'
import { groundMeeting, namedSpeakerLabels } from './attendance.ts'
import { buildMeetingOpsPrompt } from './meeting-prompt.ts'
import { EXTRACT_NOW } from './prompt-parts.ts'

/**
 * Holds only for a rebuild without the memory database: of 75 meetings the first 60 in the
 * library's order are read, and the other 15 are only counted in the log.
 */
const REBUILD_LIMIT = 60

/** Learns contacts from meetings. While the memory database is ready, that does the work instead. */
export class MeetingExtraction {
  readonly #context: VaultContext
  /**
   * Every extraction uses the same key and so waits for the one before. Its prompt can then list
   * the contacts that the earlier meeting brought.
   */
  readonly #queue = new KeyedLock()

  constructor(context: VaultContext) {
    this.#context = context
  }

  async extractFromMeeting(meetingId: string, scope: AccountScope): Promise<VaultStore> {
    const { vault } = this.#context
    // Must come before the bridge is asked for, or a memory that is still opening would be taken
    // for a missing one.
    await vault.whenMemoryOpen()
    const memory = vault.bridge(scope)
    if (!memory) return this.#queue.run('', () => this.#extract(meetingId, scope))
    // The meeting is only queued here, so the store returned below may not hold its contacts yet.
    memory.enqueueMeeting(meetingId)
    return vault.getStore(scope)
  }

  async rebuildFromAllMeetings(
    scope: AccountScope,
    onProgress: (done: number, total: number) => void,
  ): Promise<VaultStore> {
    const { vault, library } = this.#context
    await vault.whenMemoryOpen()
    const memory = vault.bridge(scope)
    if (memory) {
      await memory.rebuildAll()
      // The memory reports no steps of its own, so its whole rebuild counts as one.
      onProgress(1, 1)
      return vault.getStore(scope)
    }
    const meetings = await library.getMeetingsList()
    const taken = meetings.slice(0, REBUILD_LIMIT)
    for (const [i, { id }] of taken.entries()) {
      // One failed meeting is logged and still counts as progress. A change of account is thrown
      // again and ends the loop.
      await this.extractFromMeeting(id, scope).catch(error => {
        throwIfAccountChanged(scope)
        console.warn(`[Vault] extraction failed for ${id}:`, error)
      })
      onProgress(i + 1, taken.length)
    }
    const skipped = meetings.length - taken.length
    if (skipped > 0)
      console.log(
        `[Vault] rebuild processed ${taken.length}/${meetings.length} meetings and skipped ${skipped}`,
      )
    return vault.getStore(scope)
  }

  async #extract(meetingId: string, scope: AccountScope): Promise<VaultStore> {
    const { vault, library } = this.#context
    const meeting = await library.getMeetingData(meetingId)
    const store = await vault.getStore(scope)
    if (!meeting || store.excludedMeetingIds?.includes(meetingId)) return store
    // The check runs after a failure as well, so a request broken off by a change of account is
    // reported as that change and not as a model error.
    const ops = await this.#askModel(meeting, store, scope).finally(() => throwIfAccountChanged(scope))
    // Works on the store as it is now, since the user may have edited it while the model was
    // answering.
    const updated = await vault.update(current => {
      const draft = new VaultDraft(current)
      const now = vault.nowIso()
      for (const op of ops) draft.apply(op, { now, source: 'meeting', meetingId })
      // Comes after the operations, so that a speaker whom they have just created is found by name
      // and not created again.
      groundMeeting(draft, meetingId, meeting.metadata, now)
      return draft.store
    }, scope)
    // the memory may have opened while the model was thinking
    vault.bridge(scope)?.identityChanged(updated, [])
    return updated
  }

  async #askModel(meeting: MeetingData, store: VaultStore, { signal }: AccountScope): Promise<VaultOp[]> {
    const { title, date } = meeting.metadata
    const names = namedSpeakerLabels(meeting.metadata, store)
    // Without a named speaker the model is not asked, but the caller still records the attendance.
    if (names.length === 0) return []
    const prompt = buildMeetingOpsPrompt(
      { title, date, speakers: names, transcript: transcriptText(meeting) },
      store,
    )
    return parseOpsArray(
      await this.#context.model.complete(prompt, EXTRACT_NOW, signal, 'extraction'),
    ).filter(opOnNamedSubjects)
  }
}

/** A meeting may tell of named people and of the user, but it creates no "Speaker 3" and changes no profile. */
function opOnNamedSubjects(op: VaultOp): boolean {
  // The word "self" passes, because facts and relationships about the user refer to them by it.
  // Only the upsert refuses it, in the case below.
  const isNamed = (name: string) => !isGenericSpeakerLabel(name) && !/^(?:me|myself)$/i.test(name.trim())
  switch (op.op) {
    case 'upsertEntity':
      return isNamed(op.name) && normalizeNameKey(op.name) !== 'self'
    case 'setAttribute':
    case 'addNote':
      return isNamed(op.entity)
    case 'setFact':
      return isNamed(op.subject)
    case 'addRelationship':
      return isNamed(op.from) && isNamed(op.to)
    default:
      return false
  }
}
