/*
 * Applies each reversible operation to a store of two people, then applies the inverse built from
 * its audit entry, and expects the compared state to be back.
 */
import { expect, test } from 'vitest'
import { applyVaultOp, applyVaultOps } from './apply-vault-op.ts'
import { invertVaultOp } from './invert-vault-op.ts'
import type { VaultOp } from './vault-op.ts'
import { emptyVaultStore, type VaultStore } from './vault-store.ts'

const context = { now: '2026-03-02T09:00:00.000Z', source: 'manual' }
const people = ['Dan', 'Daniel'].map((name): VaultOp => ({ op: 'upsertEntity', kind: 'person', name }))
const store = applyVaultOps(emptyVaultStore(), people, context)

/**
 * Leaves out the audit and the timestamps, which the inverse doesn't restore. Missing lists count
 * as empty, and the rows are sorted because an entity that is deleted and put back moves to the
 * end of the object.
 */
const stateOf = ({ entities, excludedMeetingIds = [] }: VaultStore) => ({
  excludedMeetingIds,
  people: Object.values(entities)
    .map(({ id, archived, notSameAs = [], attendedMeetingIds = [] }) => [
      id,
      archived,
      notSameAs,
      attendedMeetingIds,
    ])
    .sort(),
})

test.each<VaultOp>([
  { op: 'mergeEntities', into: 'person:dan', from: 'person:daniel' },
  { op: 'markNotSameAs', entity: 'person:dan', other: 'person:daniel' },
  { op: 'setEntityArchived', entity: 'person:dan', archived: true },
  { op: 'setMeetingExcludedFromVault', meetingId: 'm', excluded: true },
  { op: 'setPersonMeetingAttendance', person: 'person:dan', meetingId: 'm', attending: true },
  { op: 'setMeetingAttendance', meetingId: 'm', attendees: ['person:dan'] },
])('$op is taken back by its inverse', op => {
  const changed = applyVaultOp(store, op, context)
  // Without this, an operation that did nothing would pass the test.
  expect(stateOf(changed.store)).not.toEqual(stateOf(store))
  expect(stateOf(applyVaultOp(changed.store, invertVaultOp(changed.audit)!, context).store)).toEqual(
    stateOf(store),
  )
})
