import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type {
  EntityKind,
  ProposalChange,
  ProposalDecision,
  ProposedItem,
} from '../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { insertAudit, type NewAudit } from '../rows/audit.ts'
import { findEntitiesByName } from '../rows/entities.ts'
import type { NameResolver } from '../rows/names.ts'
import type { RejectionUndo } from '../rows/undo-records.ts'
import { dateAfterRewording } from '../rules/date-after-rewording.ts'
import { isSingleWord } from '../rules/name-in-text.ts'
import { objectAfterRewording } from '../rules/object-text.ts'

/** One change of a proposal while the user's answer to it is carried out. */
export interface Decided {
  db: MemoryDb
  names: NameResolver
  proposal: ProposalRow
  /** With the user's edits. */
  change: ProposalChange
  decision: ProposalDecision
  result: AppliedDecisions
}

export interface AppliedDecisions {
  appliedItemIds: string[]
  appliedRelationIds: string[]
  /** Entities and projects. */
  touched: Set<string>
  /** Placeholder id → the entity that the user settled on. */
  settled: Map<string, string>
  /** Speakers whom the user told from their namesakes. */
  spoke: Array<{ person: string; meetingId: string }>
  /** New project id → where it was spoken of. */
  projects: Map<string, EvidenceRef[]>
  rejected: Omit<RejectionUndo, 'proposalId'>
}

export function withEdits(
  change: ProposalChange,
  { action, editedItem, editedRelation }: ProposalDecision,
): ProposalChange {
  if (action !== 'edit') return change
  const item = editedItem && change.item ? withOwnValue(editedItem, change.item, change.evidence) : editedItem
  // whom it is about may have been created since the page was shown
  const fromId = change.relation?.fromId ?? editedRelation?.fromId
  const relation = editedRelation && fromId ? { ...editedRelation, fromId } : change.relation
  // a promise that only gets another date keeps its words
  const isMoved = change.action === 'supersede_item' && item?.kind === 'commitment'
  const isReworded = item && item.statement !== change.item?.statement && !isMoved
  // the history tells what was accepted
  const summary = isReworded ? item.statement : change.summary
  return { ...change, item: item ?? change.item, relation, summary }
}

/** The page lets the user edit the sentence only. */
function withOwnValue(
  edited: ProposedItem,
  proposed: ProposedItem,
  [said]: readonly EvidenceRef[],
): ProposedItem {
  const { statement, dueDate: date } = proposed
  const observedAt = said?.meetingDate ?? nowIso()
  const dueDate =
    edited.dueDate === date
      ? dateAfterRewording({ statement, date, observedAt }, edited.statement)
      : edited.dueDate
  if (edited.objectText !== proposed.objectText) return { ...edited, dueDate }
  return { ...edited, dueDate, objectText: objectAfterRewording(proposed, edited.statement) }
}

export function firstEntityIdByName(
  db: MemoryDb,
  name: string | undefined,
  kind?: EntityKind,
): string | null {
  return (name && findEntitiesByName(db, name, kind)[0]?.id) || null
}

/** Whom or what an item is about that only had a name when it was proposed. A firm may be called like somebody. */
export function subjectCalled(
  db: MemoryDb,
  { subjectName: name = '', subjectKind = 'person' }: ProposedItem,
): string | null {
  if (subjectKind !== 'person' && isSingleWord(normalizeNameKey(name)))
    return findEntitiesByName(db, name).find(({ kind }) => kind !== 'person')?.id ?? null
  return firstEntityIdByName(db, name, 'person') ?? firstEntityIdByName(db, name)
}

/** A note was told when its question was made, however late the user accepts it. */
export const toldAt = ({ proposal, change: { evidence } }: Decided): string =>
  evidence[0]?.meetingDate ?? (proposal.source === 'note' ? proposal.created_at : nowIso())

/** The fields of everything that is written on the user's word. */
export function confirmedByUser({ proposal }: Decided) {
  return { origin: 'user_stated', sticky: true, createdBy: 'user', proposalId: proposal.id } as const
}

export function auditDecision(
  { db, change, proposal }: Decided,
  entry: Pick<NewAudit, 'targetType' | 'targetId' | 'before' | 'after' | 'undo'> & { op?: string },
): void {
  insertAudit(db, {
    op: `accept_${change.action}`,
    ...entry,
    summary: change.summary,
    proposalId: proposal.id,
  })
}
