import type { VaultOp } from '../../../../common/identity/vault-op.ts'
import {
  type FormerIdentity,
  SELF_ID,
  type VaultEntity,
  type VaultStore,
} from '../../../../common/identity/vault-store.ts'
import { isRecord, parseJson } from '../../../../common/values.ts'
import { getMeta } from '../../../memory/db/meta.ts'
import { syncEntityIndex } from '../../../memory/rows/entities.ts'
import { type Conflict, forgetConflicts, markKnown, writeConflict } from '../bookkeeping.ts'
import { canonicalJson } from '../canonical-json.ts'
import { type Cycle, countApplied, nowIso } from '../cycle.ts'
import { EPOCH, instant } from '../kinds.ts'
import { isLocalNewer, markOutbox, type OutboxEntry, outboxEntry, removeOutboxEntry } from '../outbox.ts'
import { isMadeOn, knownVersion } from '../versions.ts'
import type { RemoteRecord } from '../wire.ts'
import {
  forgetIdentityHash,
  hasIdentityHash,
  type ProfileRecord,
  profileRecord,
  rememberIdentityHash,
  syncedEntity,
} from './fingerprints.ts'
import { foldEntity, mergeEntityVersions, mergeProfiles } from './merge-versions.ts'
import { scanIdentity } from './scan.ts'

/** The store changes first and the bookkeeping follows: a record marked known too early would never come again. */
export async function applyIdentity(cycle: Cycle, records: RemoteRecord[]): Promise<void> {
  const { db } = cycle
  let afterwards: Array<() => void> = []
  const store = await cycle.identity.applyPlanned(current => {
    // an edit from a moment ago must count as pending
    scanIdentity(db, current, { seed: false, now: nowIso() })
    const plan = new IdentityPlan(cycle, current, records)
    afterwards = plan.afterwards
    return plan.ops
  })
  db.tx(() => {
    for (const step of afterwards) step()
    for (const { id, wire } of records) markKnown(cycle, id, wire)
    syncEntityIndex(db, store)
  })
}

/** A later edit keeps a contact alive, but not when its deletion turns out to be one for good. */
export async function removeErased(cycle: Cycle, ids: string[]): Promise<void> {
  const { db, identity } = cycle
  const { entities } = await identity.getStore()
  const erased = ids.filter(id => Object.hasOwn(entities, id) && knownVersion(db, 'entity', id)?.deleted)
  if (erased.length === 0) return
  const store = await identity.applyPlanned(() => erased.map(entity => ({ op: 'syncRemoveEntity', entity })))
  db.tx(() => {
    for (const id of erased) {
      db.run(`DELETE FROM sync_outbox WHERE kind = 'entity' AND id = ?`, id)
      forgetIdentityHash(db, 'entity', id)
      countApplied(cycle, 'entity')
    }
    syncEntityIndex(db, store)
  })
}

/** What a list of remote identity records does to the store, and to the sync tables after that. Writes nothing. */
class IdentityPlan {
  readonly ops: VaultOp[] = []
  readonly afterwards: Array<() => void> = []
  readonly #cycle: Cycle
  readonly #entities: Map<string, VaultEntity>
  readonly #incoming: Map<string, VaultEntity | null>
  /** Outbox entries as they will be once `afterwards` has run; null for a removed one. */
  readonly #entries = new Map<string, OutboxEntry | null>()

  constructor(cycle: Cycle, store: VaultStore, records: RemoteRecord[]) {
    this.#cycle = cycle
    this.#entities = new Map(Object.entries(store.entities))
    const entityRecords = records.filter(({ kind }) => kind === 'entity')
    this.#incoming = new Map(entityRecords.map(({ id, payload }) => [id, payload as VaultEntity | null]))
    // What was merged here needs to find into what. A merge elsewhere deletes what it merged, which must still be there
    // to go along with what was added here.
    const rank = ({ id, payload }: RemoteRecord) => (payload ? Number(!this.#entities.has(id)) : 2)
    const ranked = records.map(record => ({ record, rank: rank(record) }))
    for (const { record } of ranked.sort((a, b) => a.rank - b.rank)) {
      const incoming = this.#incoming.get(record.id)
      let isApplied: boolean
      if (record.kind === 'profile') isApplied = this.#profile(record, profileRecord(store))
      else isApplied = incoming ? this.#entity(record, incoming) : this.#deletion(record)
      if (incoming) this.#incoming.delete(record.id)
      if (isApplied) this.afterwards.push(() => countApplied(cycle, record.kind))
    }
  }

  #profile(record: RemoteRecord, local: ProfileRecord): boolean {
    if (!record.payload) return false
    const remote: ProfileRecord = { profile: null, excludedMeetingIds: [], ...record.payload }
    const entry = this.#entry('profile', record.id)
    const { profile, excludedMeetingIds } = entry ? mergeProfiles(local, remote) : remote
    if (entry) {
      this.#localLost(record, entry, local)
      this.#requeue('profile', record.id, record)
    }
    this.ops.push({ op: 'syncPutProfile', profile: profile ?? undefined, excludedMeetingIds })
    this.#remember(record, remote)
    return true
  }

  #deletion(record: RemoteRecord): boolean {
    const { id, wire } = record
    const entry = this.#entry('entity', id)
    if (isLocalNewer(entry, wire.updated_at)) return false
    const local = this.#entities.get(id)
    if (local && entry && this.#hasMergedSince(local, record)) {
      this.#requeue('entity', id, record)
      return false
    }
    this.afterwards.push(() => forgetConflicts(this.#cycle, 'entity', id))
    if (local && entry) this.#localLost(record, entry, local)
    this.#remove(id)
    return true
  }

  #entity(record: RemoteRecord, incoming: VaultEntity): boolean {
    const { id, wire } = record
    const local = this.#entities.get(id)
    const entry = this.#entry('entity', id)
    if (!local && this.#isErased(record, incoming)) {
      this.#requeue('entity', id, record)
      return false
    }
    const absorber = local ? undefined : this.#absorberOf(id)
    const isReversed = absorber !== undefined && hasMergedLater(incoming, absorber)
    if (absorber && !isReversed) {
      // else it would be back on the other devices once the absorber is deleted
      if (entry) this.#requeue('entity', id, record)
      const folded = this.#withFormers(foldEntity(absorber, incoming))
      if (canonicalJson(folded) === canonicalJson(absorber)) return true
      this.#put(folded)
      this.#requeue('entity', absorber.id, record)
      return true
    }
    if (
      !local &&
      !isReversed &&
      !this.#absorbsAnother(incoming) &&
      entry &&
      isLocalNewer(entry, wire.updated_at)
    ) {
      this.#conflict({
        kind: 'entity',
        id,
        lost: incoming,
        lostAt: wire.updated_at,
        winnerAt: entry.changed_at,
      })
      return false
    }

    let result = incoming
    if (entry && local) {
      const own = this.#isGuessedSelf(id) ? { ...local, updatedAt: EPOCH } : local
      result = mergeEntityVersions(own, incoming, syncedEntity(this.#cycle.db, id))
      this.#localLost(record, entry, local)
    } else this.#dropEntry(id)
    result = this.#withFormers(result)
    if ((entry && local) || canonicalJson(result) !== canonicalJson(incoming))
      this.#requeue('entity', id, record)
    this.#put(result)
    // not the result's: whatever the merge added must still look unsent
    this.#remember(record, incoming)
    return true
  }

  /** Deleted for good by somebody whom the device that changed it hadn't heard of; it may also have been made anew. */
  #isErased({ id, madeOn }: RemoteRecord, { createdAt }: VaultEntity): boolean {
    const { db } = this.#cycle
    const erasedAt = db.scalar<string>(
      `SELECT created_at FROM tombstones WHERE kind = 'entity' AND ref = ?`,
      id,
    )
    if (!erasedAt) return false
    if (!madeOn) return instant(createdAt) <= instant(erasedAt)
    const known = knownVersion(db, 'entity', id)
    return !known?.deleted || !isMadeOn(madeOn, known.updated_at)
  }

  /** A new device names the user after the e-mail address, which must not beat the name that the account has. */
  #isGuessedSelf(id: string): boolean {
    const { db } = this.#cycle
    return id === SELF_ID && getMeta(db, 'self_name_guessed') === '1' && !hasIdentityHash(db, 'entity', id)
  }

  /** Takes in what was merged into it elsewhere and is still here, or was changed here and went with its deletion. */
  #withFormers(entity: VaultEntity): VaultEntity {
    let result = entity
    const met = new Set([entity.id])
    for (;;) {
      const merged = result.mergedFrom?.find(({ id }) => !met.has(id))
      if (!merged) return result
      met.add(merged.id)
      const former = this.#entities.get(merged.id)
      const versions = former ? [former] : this.#lostToDeletion(merged.id)
      for (const version of versions) result = foldEntity(result, version)
      if (former) this.#remove(former.id)
      else if (versions.length) this.afterwards.push(() => forgetConflicts(this.#cycle, 'entity', merged.id))
    }
  }

  /** The deletion of a merged contact can arrive before the contact that it was merged into. */
  #lostToDeletion(id: string): VaultEntity[] {
    const { db } = this.#cycle
    if (!knownVersion(db, 'entity', id)?.deleted) return []
    return db
      .column<string>(`SELECT lost_json FROM sync_conflicts WHERE kind = 'entity' AND id = ? ORDER BY at`, id)
      .map(text => parseJson(text))
      .filter(lost => isRecord(lost) && lost.id === id) as unknown as VaultEntity[]
  }

  /** The entity that this one was merged into, going by the newest version of each. */
  #absorberOf(id: string): VaultEntity | undefined {
    return [...this.#entities.values()].find(entity => {
      const latest = this.#incoming.has(entity.id) ? this.#incoming.get(entity.id) : entity
      return latest?.mergedFrom?.some(former => former.id === id)
    })
  }

  /** Whoever deleted it didn't know that it stands for somebody else, too, who would be gone with it. */
  #absorbsAnother({ mergedFrom = [] }: VaultEntity): boolean {
    return mergedFrom.some(former => this.#entities.has(former.id))
  }

  /** As above, where the other one was merged into it on this device, and wasn't deleted along with it. */
  #hasMergedSince({ id, mergedFrom = [] }: VaultEntity, { sharedAt }: RemoteRecord): boolean {
    const known = syncedEntity(this.#cycle.db, id)?.mergedFrom ?? []
    // a merge that was sent may have reached the server just before the deletion
    const isNews = (former: FormerIdentity) =>
      !known.some(each => each.id === former.id) || Boolean(sharedAt && former.at > sharedAt)
    return mergedFrom.some(former => this.#incoming.get(former.id) !== null && isNews(former))
  }

  #put(entity: VaultEntity): void {
    this.#entities.set(entity.id, entity)
    this.ops.push({ op: 'syncPutEntity', entity })
  }

  #remove(id: string): void {
    if (this.#entities.delete(id)) this.ops.push({ op: 'syncRemoveEntity', entity: id })
    this.#dropEntry(id)
    this.afterwards.push(() => forgetIdentityHash(this.#cycle.db, 'entity', id))
  }

  #remember({ kind, id }: RemoteRecord, version: object): void {
    this.afterwards.push(() => rememberIdentityHash(this.#cycle.db, kind, id, canonicalJson(version)))
  }

  #entry(kind: string, id: string): OutboxEntry | undefined {
    const planned = this.#entries.get(`${kind}|${id}`)
    return planned === undefined ? outboxEntry(this.#cycle.db, kind, id) : (planned ?? undefined)
  }

  #dropEntry(id: string): void {
    const entry = this.#entry('entity', id)
    this.#entries.set(`entity|${id}`, null)
    if (entry) this.afterwards.push(() => removeOutboxEntry(this.#cycle.db, entry))
  }

  /** Later than the remote version even when this clock is behind, or the server would refuse the result. */
  #requeue(kind: string, id: string, { wire }: RemoteRecord): void {
    const changed_at = new Date(
      Math.max(instant(nowIso()), instant(wire.updated_at) + 1 + Math.floor(Math.random() * 1000)),
    ).toISOString()
    this.#entries.set(`${kind}|${id}`, { kind, id, changed_at, rev: (this.#entry(kind, id)?.rev ?? -1) + 1 })
    this.afterwards.push(() => markOutbox(this.#cycle.db, kind, id, changed_at))
  }

  #localLost({ kind, id, wire }: RemoteRecord, entry: OutboxEntry, lost: object): void {
    this.#conflict({ kind, id, lost, lostAt: entry.changed_at, winnerAt: wire.updated_at })
  }

  #conflict(conflict: Conflict): void {
    this.afterwards.push(() => writeConflict(this.#cycle, conflict))
  }
}

/** Of two contacts that were merged into each other, on two devices, every device must keep the same one. */
function hasMergedLater(a: VaultEntity, b: VaultEntity): boolean {
  const mergedAt = (into: VaultEntity, from: VaultEntity) =>
    into.mergedFrom?.find(({ id }) => id === from.id)?.at ?? ''
  const [aAt, bAt] = [mergedAt(a, b), mergedAt(b, a)]
  return aAt !== '' && (aAt === bAt ? a.id < b.id : aAt > bAt)
}
