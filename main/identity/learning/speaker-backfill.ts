/*
 * Goes through the saved meetings of the signed-in account, records their named speakers in the
 * vault and then writes a marker file, so that later calls return at once. The rosters are read
 * first, outside the store update; the update then works on a draft of the current store. The
 * signal of the account's scope runs through it all: it is the key under which callers share a
 * run, and it stops the work when the account changes. The marker comes last, so an error on the
 * way leaves the account due for another run.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { VaultDraft } from '../../../common/identity/apply-vault-op.ts'
import { endOfName } from '../../../common/identity/name-key.ts'
import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingSpeaker } from '../../../common/meeting.ts'
import { isUserSpeaker } from '../../../common/speakers/speaker-labels.ts'
import { type AccountScope, checkedAccountId } from '../../basics/account-scope.ts'
import { replaceFile } from '../../basics/atomic-file.ts'
import type { VaultContext } from '../vault-context.ts'
import { groundMeeting, namedSpeakerLabels, type Roster } from './attendance.ts'

interface BackfillResult {
  /** The speakers who had no contact before. */
  added: string[]
}

/** Grounds the attendance of all meetings, once for each account: older and synchronised ones have none. */
export class SpeakerBackfill {
  readonly #context: VaultContext
  readonly #userData: string
  /**
   * Runs in progress by the signal of their scope: calls that overlap share one promise, while
   * another scope gets a run of its own.
   */
  readonly #runs = new Map<AbortSignal, Promise<BackfillResult>>()

  constructor(context: VaultContext, userData: string) {
    this.#context = context
    this.#userData = userData
  }

  /** A run that fails leaves no marker, so the next call tries again. */
  async backfillMissingSpeakersOnce(): Promise<BackfillResult> {
    const scope = this.#context.vault.account()
    if (scope.userId === null) return { added: [] }
    // The account id is part of the name, so accounts that share a data folder are each done once.
    const marker = join(this.#userData, `vault-speaker-attendance-v2-${checkedAccountId(scope.userId)}.done`)
    if (existsSync(marker)) return { added: [] }
    // `finally` clears the entry after success and failure alike, or a failed promise would be
    // handed to later callers. Nothing is awaited between the lookup and the `set`, so two calls
    // cannot both start a run.
    const run =
      this.#runs.get(scope.signal) ?? this.#run(scope, marker).finally(() => this.#runs.delete(scope.signal))
    this.#runs.set(scope.signal, run)
    return run
  }

  async #run(scope: AccountScope, marker: string): Promise<BackfillResult> {
    const { added } = await this.#backfillMissingSpeakers(scope)
    await replaceFile(marker, JSON.stringify({ completedAt: this.#context.vault.nowIso(), added }), {
      mode: 0o600,
    })
    console.log(`[Vault] speaker backfill complete: ${added.length} added`)
    return { added }
  }

  /** The slow reading holds no lock; the result is applied to the store as it is by then. */
  async #backfillMissingSpeakers(scope: AccountScope): Promise<BackfillResult> {
    const { vault } = this.#context
    await vault.whenMemoryOpen()
    const rosters = await this.#readRosters(scope)
    const added: string[] = []
    let isChanged = false
    const store = await vault.update(async before => {
      const draft = new VaultDraft(before)
      // Reads `draft.store` afresh at each call, so a contact that an earlier meeting added is
      // known by the next one.
      const isKnown = (label: string) => resolveEntityId(draft.store, label, 'person') !== null
      // the user is asked which Anna it was, or has said so on another device
      const isUnclear = ({ label = '', entityId = '' }: MeetingSpeaker) =>
        ![entityId, label].some(isKnown) && isSharedFirstName(draft.store, label)
      for (const [meetingId, roster] of rosters) {
        // The user's own speaker stays in any case. Others are left out when their name is
        // tombstoned or unclear: with the contacts Anna Berg and Anna Holm, a speaker "Anna"
        // without a known id is not grounded.
        const speakers = roster.speakers?.filter(
          speaker =>
            isUserSpeaker(speaker, roster, before.profile) ||
            (!vault.bridge(scope)?.isNameTombstoned(speaker.label) && !isUnclear(speaker)),
        )
        const kept = { ...roster, speakers }
        // Must be taken before grounding: the names unknown here and known afterwards are the ones
        // added. In the other order the list would come out empty.
        const unknown = namedSpeakerLabels(kept, draft.store).filter(label => !isKnown(label))
        groundMeeting(draft, meetingId, kept, vault.nowIso())
        added.push(...unknown.filter(isKnown))
        // Gives other work a turn between meetings, since a long history would else hold the event
        // loop.
        await setImmediate()
      }
      isChanged = draft.store !== before
      return draft.store
    }, scope)
    stopIfAccountChanged(scope)
    if (isChanged) vault.bridge(scope)?.identityChanged(store, [])
    return { added }
  }

  async #readRosters(scope: AccountScope): Promise<Map<string, Roster>> {
    const { vault, library } = this.#context
    const excluded = new Set((await vault.getStore(scope)).excludedMeetingIds)
    const rosters = new Map<string, Roster>()
    let failures = 0
    for (const { id } of await library.getMeetingsList()) {
      stopIfAccountChanged(scope)
      try {
        // An unreadable meeting does not keep the others from being read, but the count makes the
        // run fail after the loop, before the store is touched.
        const meeting = excluded.has(id) ? null : await library.getMeetingData(id)
        if (meeting) rosters.set(id, meeting.metadata)
      } catch (error) {
        console.warn(`[Vault] speaker backfill failed for ${id}:`, error)
        failures++
      }
    }
    if (failures > 0) throw new Error(`Speaker backfill could not process ${failures} meeting(s)`)
    return rosters
  }
}

function isSharedFirstName({ entities }: VaultStore, label: string): boolean {
  const people = Object.values(entities).filter(
    ({ id, kind, name, archived }) =>
      kind === 'person' && id !== SELF_ID && !archived && endOfName(name, label) === 'start',
  )
  // One match is no doubt about who is meant; it takes two. The user and archived people are not
  // counted.
  return people.length > 1
}

function stopIfAccountChanged({ signal }: AccountScope): void {
  if (signal.aborted) throw new Error('Vault account changed during speaker backfill')
}
