import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { logError } from '../../basics/error-log.ts'
import { type ExternalRecordAdapter, TABLE_ADAPTERS, type TableAdapter } from './adapters.ts'
import { forgetConflicts, isKnown, markKnown, park, unpark, wireIdOf, writeConflict } from './bookkeeping.ts'
import { type Cycle, countApplied } from './cycle.ts'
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
import { APPLY_ORDER, IDENTITY_KINDS, referencedEntityIds, splitLocalId, UNKNOWN_RANK } from './kinds.ts'
import { isLocalNewer, markOutbox, outboxEntry, removeOutboxEntry, withSyncApplying } from './outbox.ts'
import {
  ancestryOf,
  isSeenVersion,
  isSetBack,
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
  opened.sort((a, b) => rank(a) - rank(b) || a.wire.server_seq - b.wire.server_seq)

  const identityRecords = opened.filter(({ kind }) => IDENTITY_KINDS.includes(kind))
  if (identityRecords.length) await applyIdentity(cycle, identityRecords)
  for (const record of opened) {
    const adapter = cycle.external.get(record.kind)
    if (adapter) await applyExternal(cycle, adapter, record)
  }
  const others = opened.filter(({ kind }) => !IDENTITY_KINDS.includes(kind) && !cycle.external.has(kind))
  if (others.length) applyTableRecords(cycle, others, await cycle.identity.getStore(), options)
  const erased = others.flatMap(({ kind, payload }) =>
    kind === 'tombstone' && payload?.kind === 'entity' ? String(payload.ref) : [],
  )
  if (erased.length) await removeErased(cycle, erased)
}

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
    if (typeof record === 'string') park(cycle, wire, record)
    else if (!ignoreKnown && isSetBack(cycle, record)) replaceSetBack(cycle, record.id, wire)
    else if (!ignoreKnown && isSeenVersion(cycle, record)) {
      markKnown(cycle, record.id, wire)
      noteAncestry(cycle.db, record.id, wire, record.madeOn)
    } else opened.push(record)
  }
  cycle.db.tx(() => {
    for (const record of opened) meetKnownVersion(cycle, record)
  })
  return opened
}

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
  const isMissing = (id: string) => !Object.hasOwn(store.entities, id) && !merged.has(id)
  withSyncApplying(db, () => {
    for (const record of records) {
      const { kind, payload, wire } = record
      const adapter = TABLE_ADAPTERS.get(kind)
      if (!forced && payload && referencedEntityIds(kind, payload).some(isMissing)) {
        park(cycle, wire, 'needs')
        continue
      }
      try {
        const isApplied = db.tx(() => {
          markKnown(cycle, record.id, wire)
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

/** The later change wins, and the loser is kept in the conflicts table. */
function remoteWins(cycle: Cycle, { kind, id, payload, wire }: RemoteRecord, local: object | null): boolean {
  const entry = outboxEntry(cycle.db, kind, id)
  const isRemote = !isLocalNewer(entry, wire.updated_at)
  if (isRemote && !payload) forgetConflicts(cycle, kind, id)
  if (!entry) return true
  const times = isRemote
    ? { lostAt: entry.changed_at, winnerAt: wire.updated_at }
    : { lostAt: wire.updated_at, winnerAt: entry.changed_at }
  writeConflict(cycle, { kind, id, lost: isRemote ? local : payload, ...times })
  if (isRemote) removeOutboxEntry(cycle.db, entry)
  return isRemote
}

function applyOne(cycle: Cycle, adapter: TableAdapter, record: RemoteRecord): boolean {
  const { db, conflictHook } = cycle
  const { kind, id, payload, wire } = record
  const localChangedAt = outboxEntry(db, kind, id)?.changed_at ?? null
  const local = adapter.read(db, id)
  const isRemote = remoteWins(cycle, record, local)
  const conflict = {
    localChangedAt,
    remote: payload,
    remoteUpdatedAt: wire.updated_at,
    winner: isRemote ? 'remote' : 'local',
  } as const
  // a record that says what it was made on has been found to follow the local version
  const mayConflict = localChangedAt !== null || !record.madeOn
  const kept = (mayConflict && local && conflictHook?.(kind, { ...conflict, local })) || {}
  if (kept.copy) {
    adapter.write(db, kept.copy.id, kept.copy.payload)
    markOutbox(db, kind, kept.copy.id, cycle.nowIso())
    // the pages must show the copy also when the local version won
    cycle.appliedKinds.add(kind)
  }
  const written = isRemote ? payload : kept.local
  if (written) adapter.write(db, id, written)
  else if (isRemote) adapter.remove(db, id)
  return isRemote
}

/** The entities' own lists carry a merge; its record only tells when one is undone. */
function applyMerge(cycle: Cycle, record: RemoteRecord): boolean {
  const { db } = cycle
  const { kind, id, payload } = record
  if (!remoteWins(cycle, record, { merge: id })) return false
  if (payload) rememberIdentityHash(db, kind, id, MERGE_HASH)
  else {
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
  const { kind, id, payload, wire } = record
  const local = outboxEntry(cycle.db, kind, id) ? await adapter.read(id) : null
  if (remoteWins(cycle, record, local)) {
    await (payload ? adapter.write(id, payload) : adapter.remove(id))
    countApplied(cycle, kind)
  }
  markKnown(cycle, id, wire)
}
