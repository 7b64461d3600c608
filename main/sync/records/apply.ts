/*
 * Brings a batch of server records into the local stores. They are opened and filtered first, then
 * sorted; identity records are applied before those kept outside the database, and the table
 * records follow in one transaction. The outbox decides how a record meets the local state:
 * without an entry the remote version is stored, and with one the two are united or the later one
 * wins. Whatever the other devices still have to learn is put back in the outbox, and losing
 * versions are kept as conflicts.
 */
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { logError } from '../../basics/error-log.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { type ExternalRecordAdapter, TABLE_ADAPTERS, type TableAdapter } from './adapters.ts'
import { forgetConflicts, isKnown, markKnown, park, unpark, wireIdOf, writeConflict } from './bookkeeping.ts'
import { canonicalJson } from './canonical-json.ts'
import { type Cycle, countApplied, nowIso } from './cycle.ts'
import { applyIdentity, removeErased } from './identity/apply-identity.ts'
import {
  forgetIdentityHash,
  forgetSyncedVersion,
  hasIdentityHash,
  MERGE_HASH,
  mergePairs,
  rememberIdentityHash,
} from './identity/fingerprints.ts'
import { rewireRemoteMerges, unwireRemoteMerge } from './identity/rewire.ts'
import {
  APPLY_ORDER,
  IDENTITY_KINDS,
  instant,
  type Payload,
  referencedEntityIds,
  splitLocalId,
  UNKNOWN_RANK,
} from './kinds.ts'
import { keepLostVersion } from './lost-versions.ts'
import { mergeRecord, type Version } from './merge-record.ts'
import {
  isLocalNewer,
  markOutbox,
  type OutboxEntry,
  outboxEntry,
  removeOutboxEntry,
  withSyncApplying,
} from './outbox.ts'
import { readStamps, WHOLE, withMeeting, writeStamps } from './stamps.ts'
import {
  ancestryOf,
  isSeenVersion,
  isSetBack,
  lastSharedAt,
  noteAncestry,
  overlooksKnownVersion,
  replaceSetBack,
  sendAgain,
} from './versions.ts'
import { openWireRecord, type RemoteRecord, type ServerRecord } from './wire.ts'

interface ApplyOptions {
  /** Also records about entities that haven't arrived. */
  forced?: boolean
  /** For the server's answer to a refused push. */
  ignoreKnown?: boolean
}

/** Applies remote records; one that can't be applied is parked and never stops the others. */
export async function applyRecords(
  cycle: Cycle,
  records: ServerRecord[],
  options: ApplyOptions = {},
): Promise<void> {
  const rank = ({ kind }: RemoteRecord) => APPLY_ORDER.get(kind) ?? UNKNOWN_RANK
  const opened = await openRecords(cycle, records, options)
  // Records of equal rank go by server_seq, so the later of two versions of one record is applied
  // last.
  opened.sort((a, b) => rank(a) - rank(b) || a.wire.server_seq - b.wire.server_seq)

  const identityRecords = opened.filter(({ kind }) => IDENTITY_KINDS.includes(kind))
  if (identityRecords.length) await applyIdentity(cycle, identityRecords)
  for (const record of opened) {
    const adapter = cycle.external.get(record.kind)
    if (adapter) await applyExternal(cycle, adapter, record)
  }
  const others = opened.filter(({ kind }) => !IDENTITY_KINDS.includes(kind) && !cycle.external.has(kind))
  // The store is fetched after applyIdentity, so that entities from this batch count as present,
  // and before the call, because applyTableRecords must not wait.
  if (others.length) applyTableRecords(cycle, others, await cycle.identity.getStore(), options)
  const erased = others.flatMap(({ kind, payload }) =>
    kind === 'tombstone' && payload?.kind === 'entity' ? String(payload.ref) : [],
  )
  if (erased.length) await removeErased(cycle, erased)
}

/**
 * Returns only the records that still have to be applied; known, unreadable, set back and already
 * seen ones are dealt with on the spot. With ignoreKnown those checks are skipped except for
 * unreadable records, so the server's answer to a refused push is applied even if its version is
 * known.
 */
async function openRecords(
  cycle: Cycle,
  records: ServerRecord[],
  { ignoreKnown }: ApplyOptions,
): Promise<RemoteRecord[]> {
  const opened: RemoteRecord[] = []
  for (const wire of records) {
    const { kind } = wire
    if (!ignoreKnown && isKnown(cycle, wire)) {
      unpark(cycle, wire)
      continue
    }
    const isKind =
      TABLE_ADAPTERS.has(kind) || cycle.external.has(kind) || [...IDENTITY_KINDS, 'merge'].includes(kind)
    const record = isKind
      ? await openWireRecord(cycle.crypto, wire, (...local) => wireIdOf(cycle, ...local))
      : 'unknown_kind'
    // A string is the reason why the record can't be used now, and it is parked under that reason.
    if (typeof record === 'string') park(cycle, wire, record)
    else if (!ignoreKnown && isSetBack(cycle, record)) replaceSetBack(cycle, record.id, wire)
    else if (!ignoreKnown && isSeenVersion(cycle, record)) {
      markKnown(cycle, record.id, wire)
      noteAncestry(cycle.db, record.id, wire, record.madeOn)
    } else opened.push(record)
  }
  // Opening a record waits and the transaction's callback can't, so this bookkeeping is done in
  // one go after the loop.
  cycle.db.tx(() => {
    for (const record of opened) meetKnownVersion(cycle, record)
  })
  return opened
}

/**
 * Changes its argument: applyOne merges by the sharedAt that is set here, so this has to run
 * before the record is applied. The outbox is read after sendAgain, so a version that was just
 * queued again counts as an unsent change too.
 */
function meetKnownVersion(cycle: Cycle, record: RemoteRecord): void {
  const { db } = cycle
  const { kind, id, payload, wire, madeOn } = record
  if (overlooksKnownVersion(cycle, record)) {
    // what is here counts as unsent again, so that it is united with the version that overlooked it
    sendAgain(cycle, 'kind = ? AND id = ?', kind, id)
    if (payload) forgetSyncedVersion(db, kind, id)
  }
  // an unsent change meets it now, and what comes of that takes both into account
  const others = outboxEntry(db, kind, id) && ancestryOf(db, kind, id)
  record.sharedAt = lastSharedAt(cycle, record)
  noteAncestry(db, id, wire, madeOn, others)
}

/** In one transaction without any waiting, so that no other writer comes in between. */
function applyTableRecords(
  cycle: Cycle,
  records: RemoteRecord[],
  store: VaultStore,
  { forced }: ApplyOptions,
): void {
  const { db } = cycle
  const pairs = [...mergePairs(store).values()]
  const merged = new Set(pairs.map(({ from }) => from))
  // An id that was merged into another isn't missing, even if the store has no entity under it;
  // rewireRemoteMerges goes over the same pairs at the end.
  const isMissing = (id: string) => !Object.hasOwn(store.entities, id) && !merged.has(id)
  withSyncApplying(db, () => {
    for (const record of records) {
      const { kind, payload, wire } = record
      const adapter = TABLE_ADAPTERS.get(kind)
      // A deletion has no payload and so is never held back for a missing entity.
      if (!forced && payload && referencedEntityIds(kind, payload).some(isMissing)) {
        park(cycle, wire, 'needs')
        continue
      }
      try {
        // The inner transaction undoes a record that fails halfway, including its markKnown, which
        // would otherwise make a later delivery look already applied. Parking happens outside it,
        // or it would be undone as well.
        const isApplied = db.tx(() => {
          markKnown(cycle, record.id, wire)
          // Without an adapter the record must be a merge: openRecords has parked unknown kinds,
          // and identity and external kinds were filtered out by the caller.
          return adapter ? applyOne(cycle, adapter, record) : applyMerge(cycle, record)
        })
        if (isApplied) countApplied(cycle, kind)
      } catch (error) {
        logError('MemorySync', `a record of kind ${kind} could not be applied`, error)
        park(cycle, wire, 'apply_error')
      }
    }
    rewireRemoteMerges(db, pairs)
  })
}

/** For what can't be united. The later change wins, and the loser is kept in the conflicts table. */
function remoteWins(cycle: Cycle, { kind, id, payload, wire }: RemoteRecord, local: object | null): boolean {
  // The result tells the caller whether to take the remote version. Without an entry there is no
  // unsent change to lose, so it is true.
  const entry = outboxEntry(cycle.db, kind, id)
  const isRemote = !isLocalNewer(entry, wire.updated_at)
  if (isRemote && !payload) forgetConflicts(cycle, kind, id)
  if (!entry) return true
  // If a local change of 10:05 beats a remote one of 10:00, the remote payload is recorded with
  // lostAt 10:00 and winnerAt 10:05, and the result is false.
  const times = isRemote
    ? { lostAt: entry.changed_at, winnerAt: wire.updated_at }
    : { lostAt: wire.updated_at, winnerAt: entry.changed_at }
  writeConflict(cycle, { kind, id, lost: isRemote ? local : payload, ...times })
  // A local winner keeps its entry, because it still has to be sent.
  if (isRemote) removeOutboxEntry(cycle.db, entry)
  return isRemote
}

/** A change that wasn't sent is united with the remote version. What the other side has to know is queued again. */
function applyOne(cycle: Cycle, adapter: TableAdapter, record: RemoteRecord): boolean {
  const { db } = cycle
  const { kind, id, payload, wire, sharedAt = '' } = record
  const entry = outboxEntry(db, kind, id)
  if (!entry) {
    const version = { payload, stamps: record.stamps ?? {} }
    // older builds tell what a version was made on only in a note
    const base = record.madeOn ? null : payload?.base_updated_at
    const before = base ? adapter.read(db, id) : null
    // The remote version was made on an earlier state than the one here, so its author hadn't seen
    // the local text. With a base of 10:00 and a local row of 10:30 the local text is kept as lost
    // before the remote version replaces it; with a local row of 10:00 nothing is lost.
    if (before && instant(before.updated_at) > instant(base)) {
      const lostAt = String(before.updated_at)
      keepLost(cycle, record, version, { lost: before, parts: ['text'], lostAt })
    }
    store(db, adapter, record, version)
    return true
  }
  const local = { payload: adapter.read(db, id), stamps: readStamps(db, kind, id) }
  // an older build doesn't tell what it changed, or who did
  const remote = { payload, stamps: record.stamps ?? { [WHOLE]: [wire.updated_at, sharedAt] } }
  // Whole versions are compared by time only if no shared version is known; with a sharedAt this
  // is false, whatever the clocks say.
  const isLocalLater = !sharedAt && isLocalNewer(entry, wire.updated_at)
  const merged = mergeRecord(kind, local, remote, { sharedAt, isLocalLater })
  if (!merged.payload) forgetConflicts(cycle, kind, id)
  // One merge can drop parts of both sides, so both are offered; keepLost ignores a side that lost
  // nothing.
  keepLost(cycle, record, merged, { lost: local.payload, parts: merged.lost.local, lostAt: entry.changed_at })
  keepLost(cycle, record, merged, { lost: payload, parts: merged.lost.remote, lostAt: wire.updated_at })
  // Ahead means the result holds something the remote side lacks, so it is queued with a new time.
  // Otherwise the pending change has nothing left to tell.
  if (merged.isAhead) markOutbox(db, kind, id, nowIso())
  else removeOutboxEntry(db, entry)
  // Has to be read after the outbox was updated above, to get the time of the entry that is queued
  // now; it is empty if none is.
  const metAt = outboxEntry(db, kind, id)?.changed_at ?? ''
  store(db, adapter, record, { ...merged, stamps: withMeeting(merged.stamps, merged.ahead, metAt) })
  // Counts as applied only if the content here has changed. The canonical form keeps the order of
  // fields from mattering.
  return canonicalJson(merged.payload) !== canonicalJson(local.payload)
}

/**
 * A version without a payload is a deletion, and its stamps are written all the same.
 */
function store(db: MemoryDb, adapter: TableAdapter, { kind, id }: RemoteRecord, version: Version): void {
  if (version.payload) adapter.write(db, id, version.payload)
  else adapter.remove(db, id)
  writeStamps(db, kind, id, version.stamps)
}

/**
 * The conflict keeps the whole losing version, even if only some parts lost. If keepLostVersion
 * makes a record of it, that record is new to the other devices and is queued for them.
 */
function keepLost(
  cycle: Cycle,
  { kind, id, wire }: RemoteRecord,
  { payload: kept }: Version,
  { lost, parts, lostAt }: { lost: Payload | null; parts: string[]; lostAt: string },
): void {
  if (!lost || parts.length === 0) return
  const { db, lang } = cycle
  writeConflict(cycle, { kind, id, lost, lostAt, winnerAt: wire.updated_at })
  const made = keepLostVersion(db, { kind, lost, kept, parts }, lang())
  if (!made) return
  markOutbox(db, made.kind, made.id, nowIso())
  cycle.appliedKinds.add(made.kind)
}

/** The entities' own lists carry a merge; its record only tells when one is undone. */
function applyMerge(cycle: Cycle, record: RemoteRecord): boolean {
  const { db } = cycle
  const { kind, id, payload } = record
  if (!remoteWins(cycle, record, { merge: id })) return false
  if (payload) rememberIdentityHash(db, kind, id, MERGE_HASH)
  else {
    // Only a merge that was remembered here is undone; the hash is the sign that it was.
    if (hasIdentityHash(db, kind, id)) unwireRemoteMerge(db, ...splitLocalId(id))
    forgetIdentityHash(db, kind, id)
  }
  return true
}

async function applyExternal(
  cycle: Cycle,
  adapter: ExternalRecordAdapter,
  record: RemoteRecord,
): Promise<void> {
  const { db } = cycle
  const { kind, id, payload, wire } = record
  let united: { entry: OutboxEntry; payload: Payload } | undefined
  let isRemote = true
  // The outbox is read inside the callback, where nobody else writes the record, so the decision
  // fits what is stored. The outer variables carry the outcome out, since update returns nothing.
  await adapter.update(id, local => {
    const entry = outboxEntry(db, kind, id)
    // Uniting takes an unsent change and content on both sides. If either side is a deletion,
    // remoteWins picks one of them.
    if (entry && local && payload) united = { entry, payload: adapter.unite(local, payload) }
    else isRemote = remoteWins(cycle, record, local)
    return isRemote ? (united?.payload ?? payload) : local
  })
  // Comes after the update, so that a version whose write failed isn't marked as known.
  markKnown(cycle, id, wire)
  // If the united version equals the remote one, the other devices have it already and the entry
  // can go; otherwise it is queued to be sent.
  if (united && canonicalJson(united.payload) !== canonicalJson(payload)) markOutbox(db, kind, id, nowIso())
  else if (united) removeOutboxEntry(db, united.entry)
  if (isRemote) countApplied(cycle, kind)
}
