/*
 * Maps an audit entry to a counter-operation that is applied like any other. The entry's operation
 * supplies the targets, and its prev the earlier values.
 */
import { deepCopy, isRecord } from '../values.ts'
import type { MergeSnapshot } from './merge/snapshot.ts'
import type { VaultOp } from './vault-op.ts'
import type { VaultAuditEntry } from './vault-store.ts'

/** The operation that takes back an audited one; null when there is none. */
export function invertVaultOp({ op, prev }: Pick<VaultAuditEntry, 'op' | 'prev'>): VaultOp | null {
  // When prev isn't a record, these are all undefined, and the cases that need an earlier value
  // return null.
  const { kind, archived, excluded, attending, attendees } = isRecord(prev)
    ? prev
    : ({} as Record<string, unknown>)
  switch (op.op) {
    case 'mergeEntities':
      return kind === 'merge' || kind === 'inversion'
        ? { op: 'unmergeEntities', snapshot: deepCopy(prev as MergeSnapshot) }
        : null
    // The two marks undo each other, so prev isn't needed.
    case 'markNotSameAs':
      return { ...op, op: 'unmarkNotSameAs' }
    case 'unmarkNotSameAs':
      return { ...op, op: 'markNotSameAs' }
    case 'setEntityArchived':
      // The earlier value replaces the new one: archived true with a prev of false becomes
      // archived false.
      return typeof archived === 'boolean' ? { ...op, archived } : null
    case 'setMeetingExcludedFromVault':
      return typeof excluded === 'boolean' ? { ...op, excluded } : null
    case 'setPersonMeetingAttendance':
      return typeof attending === 'boolean' ? { ...op, attending } : null
    case 'setMeetingAttendance':
      return Array.isArray(attendees) ? { ...op, attendees: [...attendees] } : null
    default:
      return null
  }
}
