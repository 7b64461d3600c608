/*
 * Sends the queued local changes to the server, batch by batch, until no entry is left that may
 * go. Each round reads entries, seals the present state of their records, notes the seals and
 * pushes; then accepted records leave the outbox and become the known version, while for refused
 * ones the server's version is applied here. Two maps carry over from round to round what to leave
 * out: records that couldn't be sealed, and how often each was refused.
 */
import { setImmediate } from 'node:timers/promises'
import { ownValue } from '../../../common/values.ts'
import { TABLE_ADAPTERS } from './adapters.ts'
import { applyRecords } from './apply.ts'
import { markKnown, wireIdOf } from './bookkeeping.ts'
import type { Cycle } from './cycle.ts'
import { forgetIdentityHash, mergePairs, profileRecord, rememberPushed } from './identity/fingerprints.ts'
import { normalisedTime } from './kinds.ts'
import { nextOutboxBatch, type OutboxEntry, removeOutboxEntry } from './outbox.ts'
import { readStamps, type Stamps } from './stamps.ts'
import { SyncTransportError } from './transport.ts'
import { type Ancestry, ancestryOf, forgetEarlierSent, noteAncestry, noteSent } from './versions.ts'
import { buildWireRecord, type WireRecord } from './wire.ts'

interface Outgoing {
  entry: OutboxEntry
  payload: object | null
  wire: WireRecord
  madeOn: Ancestry
}

const keyOf = ({ kind, id }: { kind: string; id: string }) => `${kind}|${id}`

/** Drains the outbox. A record that can't be sealed stays queued; its failure is thrown after the rest has gone. */
export async function pushAll(cycle: Cycle): Promise<void> {
  const unsealable = new Map<string, unknown>()
  const refusals = new Map<string, number>()
  // a record that is refused again and again waits for the next cycle
  const isHeldBack = (key: string) => unsealable.has(key) || (refusals.get(key) ?? 0) > 1
  for (;;) {
    // Held-back entries may stand at the front of the queue, so the query asks for as many more as
    // can be filtered out. With a batch size of 50, two unsealable records and one refused, 53
    // rows are read and 50 remain if the queue has them.
    const entries = nextOutboxBatch(cycle.db, cycle.limits.pushBatchSize + unsealable.size + refusals.size)
      .filter(entry => !isHeldBack(keyOf(entry)))
      .slice(0, cycle.limits.pushBatchSize)
    if (entries.length === 0) break
    const batch = await sealBatch(cycle, entries, unsealable)
    if (batch.length) await sendBatch(cycle, batch, refusals)
    else await setImmediate()
  }
  if (unsealable.size) throw unsealable.values().next().value
}

async function sealBatch(
  cycle: Cycle,
  entries: OutboxEntry[],
  unsealable: Map<string, unknown>,
): Promise<Outgoing[]> {
  const { db, crypto, limits } = cycle
  const localVersion = await versionReader(cycle)
  const batch: Outgoing[] = []
  let chars = 0
  for (const entry of entries) {
    const { kind, id } = entry
    const { payload, stamps } = await localVersion(entry)
    const isOnServer = () =>
      db.get('SELECT 1 FROM sync_records WHERE kind = ? AND id = ? AND NOT deleted', kind, id)
    // A record that is gone here and that the server isn't known to hold, such as one made and
    // deleted between two pushes, is dropped unsent. sendMissing clears the deleted flag, so a
    // deletion that the server has lost still gets past this test.
    if (!payload && (kind === 'meeting_gist' || !isOnServer())) {
      removeOutboxEntry(db, entry)
      forgetIdentityHash(db, kind, id)
      continue
    }
    const madeOn = ancestryOf(db, kind, id)
    const version = { kind, id, updated_at: normalisedTime(entry.changed_at), payload, stamps, madeOn }
    const wire = await buildWireRecord(crypto, version, wireIdOf(cycle, kind, id)).catch(error => {
      unsealable.set(keyOf(entry), error)
    })
    if (!wire) continue
    chars += wire.enc_blob?.length ?? 0
    // The first record goes even if it alone is over the limit, or it would block the queue. With
    // a limit of 100, blobs of 60, 30 and 20 make a batch of two; the third stays queued and is
    // sealed again in the next round.
    if (batch.length > 0 && chars > limits.maxBatchChars) break
    batch.push({ entry, payload, wire, madeOn })
  }
  return batch
}

async function versionReader({ db, identity, external }: Cycle) {
  const store = await identity.getStore()
  const pairs = mergePairs(store)
  const kept = new Map<string, (id: string) => object | null>([
    ['entity', id => ownValue(store.entities, id) ?? null],
    ['profile', () => profileRecord(store)],
    ['merge', id => pairs.get(id) ?? null],
  ])
  return async ({ kind, id }: OutboxEntry): Promise<{ payload: object | null; stamps?: Stamps }> => {
    const adapter = TABLE_ADAPTERS.get(kind)
    if (adapter) return { payload: adapter.read(db, id), stamps: readStamps(db, kind, id) }
    return { payload: kept.get(kind)?.(id) ?? (await external.get(kind)?.read(id)) ?? null }
  }
}

async function sendBatch(cycle: Cycle, batch: Outgoing[], refusals: Map<string, number>): Promise<void> {
  const { db, transport, deviceId, report } = cycle
  db.tx(() => {
    for (const { entry, wire } of batch) noteSent(db, entry.id, wire)
  })
  const answer = await transport.push(
    batch.map(({ wire }) => wire),
    deviceId,
  )
  report.pushBatches++
  // The answer names records by wire id, so the local id has to come from the entry matched here.
  const sent = new Map(batch.map(outgoing => [keyOf(outgoing.wire), outgoing]))
  const matched = <T extends { kind: string; id: string }>(versions: T[]) =>
    versions.flatMap(version => {
      const outgoing = sent.get(keyOf(version))
      return outgoing ? [{ ...outgoing, version }] : []
    })
  const [accepted, rejected] = [matched(answer.accepted), matched(answer.rejected)]
  // Nothing would leave the outbox, and the loop in pushAll would push the same batch for ever.
  if (accepted.length + rejected.length === 0) throw new SyncTransportError('no_progress', 0, true)

  db.tx(() => {
    for (const { entry, payload, wire, madeOn, version } of accepted) {
      removeOutboxEntry(db, entry)
      // An accepted record comes back without a deletion time, so that is taken from what was
      // sent.
      markKnown(cycle, entry.id, { ...version, deleted_at: wire.deleted_at })
      noteAncestry(db, entry.id, { ...wire, updated_at: version.updated_at }, madeOn)
      forgetEarlierSent(db, entry, wire.updated_at)
      rememberPushed(db, entry.kind, entry.id, payload)
    }
  })
  report.pushed += accepted.length
  report.rejected += rejected.length

  await applyRecords(
    cycle,
    rejected.map(({ version }) => version),
    { forced: true, ignoreKnown: true },
  )
  for (const { entry } of rejected) {
    // An entry that was queued again since it was read has a higher rev and stays. Applying comes
    // first, so a failure there leaves the entries queued.
    removeOutboxEntry(db, entry)
    refusals.set(keyOf(entry), (refusals.get(keyOf(entry)) ?? 0) + 1)
  }
}
