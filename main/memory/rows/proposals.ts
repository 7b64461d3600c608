/*
 * Stores proposals, whose changes are one JSON list in a column, and works out what still waits
 * for a decision. The queries narrow the rows by matching pieces of that JSON as text, which
 * relies on the compact form that `JSON.stringify` writes; the parsed changes are then tested one
 * by one. Proposed completions and employments are each gathered in a memoised scan, so that
 * asking about many items or people needn't parse everything again.
 */
import type { MemoryProposal, ProposalChange } from '../../../common/memory/proposals.ts'
import { parseJson } from '../../../common/values.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { nowIso, today } from '../db/times.ts'
import { currentJob } from './jobs.ts'
import { insertRow } from './write-row.ts'

interface NewProposal
  extends Pick<MemoryProposal, 'source' | 'sourceRef' | 'title' | 'changes'>,
    Partial<Pick<MemoryProposal, 'entityId' | 'originalText'>> {}

interface PendingEmployment {
  toId: string | null
  toName: string | null
  role: string | null
  validFrom: string | null
}

export function getProposalRow(db: MemoryDb, id: string): ProposalRow | undefined {
  return db.get<ProposalRow>('SELECT * FROM proposals WHERE id = ?', id)
}

export function insertProposal(db: MemoryDb, proposal: NewProposal): ProposalRow {
  const id = newId('prop')
  insertRow(db, 'proposals', {
    id,
    source: proposal.source,
    source_ref: proposal.sourceRef,
    status: 'pending',
    title: proposal.title,
    entity_id: proposal.entityId,
    original_text: proposal.originalText,
    changes_json: JSON.stringify(proposal.changes),
    created_at: nowIso(),
  })
  return getProposalRow(db, id)!
}

/** None when the stored text is no list. */
export function changesOf(row: Pick<ProposalRow, 'changes_json'>): ProposalChange[] {
  const changes = parseJson(row.changes_json)
  return Array.isArray(changes) ? changes : []
}

/** One that has no change left goes. */
export function saveChanges(db: MemoryDb, id: string, changes: readonly ProposalChange[]): void {
  // With changes left, the update passes over a row whose stored text is already the same.
  if (changes.length === 0) db.run('DELETE FROM proposals WHERE id = ?', id)
  else
    db.run(
      'UPDATE proposals SET changes_json = ?1 WHERE id = ?2 AND changes_json <> ?1',
      JSON.stringify(changes),
      id,
    )
}

export function isUndecided(change: ProposalChange): boolean {
  // A change that carries no decision at all counts as undecided, just like one marked 'pending'.
  return (change.decision ?? 'pending') === 'pending'
}

/** An id as it stands in stored JSON, for `instr`: "person:ann" must not find "person:anna". */
export function quotedId(id: string): string {
  // Both this and the stored text come from `JSON.stringify`, so characters that need escaping
  // look the same in each.
  return JSON.stringify(id)
}

export function proposalView(row: ProposalRow): MemoryProposal {
  return {
    id: row.id,
    source: row.source,
    sourceRef: row.source_ref,
    status: row.status,
    title: row.title,
    createdAt: row.created_at,
    decidedAt: row.decided_at,
    originalText: row.original_text,
    entityId: row.entity_id,
    changes: changesOf(row),
  }
}

/** For a WHERE clause. "partial" means half decided as well as decided both ways; only the former still waits. */
export const AWAITS_REVIEW = `(status = 'pending' OR (status = 'partial' AND instr(changes_json, '"decision":"pending"')))`

/**
 * Counts proposals, not changes: one with three undecided changes adds 1.
 */
export function pendingProposalCount(db: MemoryDb): number {
  return db.scalar(`SELECT COUNT(*) FROM proposals WHERE ${AWAITS_REVIEW}`) ?? 0
}

/** The commitments that a waiting change would mark as done. */
export function pendingCompletionIds(db: MemoryDb): ReadonlySet<string> {
  return db.memo('pending-completions', () => {
    // The text match only finds candidates. A partial proposal may hold a completion that is
    // already decided next to other changes that wait, so decision and action are tested again
    // after parsing.
    const completions = undecidedChanges(
      db.all(
        `SELECT changes_json FROM proposals
         WHERE status IN ('pending', 'partial') AND instr(changes_json, '"action":"complete_item"')`,
      ),
    ).filter(change => change.action === 'complete_item')
    // The empty array makes `flatMap` drop a completion that names no target.
    return new Set(completions.flatMap(change => change.targetItemId || []))
  })
}

/** The newest change of employer that waits for review, once it has begun. */
export function pendingEmployment(
  db: MemoryDb,
  personId: string,
  { skipExcluded = false } = {},
): PendingEmployment | null {
  const proposed = proposedEmployments(db, skipExcluded).get(personId)
  if (!proposed) return null
  const { employment: current, role } = currentJob(db, personId, { skipExcluded })
  let newest: PendingEmployment | null = null
  for (const job of proposed) {
    // A proposal for the employer the person already has is no change of employer.
    if (current && job.toId === current.to_id) continue
    // A missing start becomes '', which sorts before any date, so such a job counts as begun.
    if ((job.validFrom ?? '') > today()) continue
    // Both starts must be known for this test. If the current job began on 2023-05-01, a proposed
    // one from 2021-02-01 is taken as earlier history and skipped, while one without a start stays
    // in.
    if (current?.valid_from && job.validFrom && job.validFrom < current.valid_from) continue
    // The comparison is strict, so on equal starts the first one stays, and that comes from the
    // newer proposal. A job with a start beats one without.
    if (!newest || (job.validFrom ?? '') > (newest.validFrom ?? '')) newest = job
  }
  // the role that is known is the one there, unless it could belong to another job
  const isOnlyJob = !current && proposed.length === 1
  // A role in the proposal itself comes first. The spread makes a copy, because `newest` belongs
  // to the memoised map and must not be altered for later callers.
  return newest && { ...newest, role: newest.role ?? (isOnlyJob ? role : null) }
}

/** By person, newest proposal first. One scan serves a whole contact list. */
function proposedEmployments(db: MemoryDb, skipExcluded: boolean): Map<string, PendingEmployment[]> {
  // The flag is part of the key because the two settings give different maps.
  return db.memo(`pending-employment:${skipExcluded}`, () => {
    const byPerson = new Map<string, PendingEmployment[]>()
    // With the flag at 0 the bracket is false, so its NOT lets every row through; at 1, proposals
    // whose `source_ref` is an excluded meeting drop out.
    const changes = undecidedChanges(
      db.all(
        `SELECT changes_json FROM proposals
         WHERE status IN ('pending', 'partial') AND instr(changes_json, '"works_at"')
         AND NOT (? AND EXISTS (SELECT 1 FROM meetings WHERE id = source_ref AND excluded)) ORDER BY created_at DESC`,
        Number(skipExcluded),
      ),
    )
    for (const { action, relation } of changes) {
      // A job with an end date is left out, even if that end lies in the future.
      if (action !== 'create_relation' || relation?.type !== 'works_at' || relation.validTo) continue
      const { fromId, toId = null, toName = null, role = null, validFrom = null } = relation
      // Appending keeps the order of the query, on which the tie-break in `pendingEmployment`
      // depends.
      byPerson.set(fromId, [...(byPerson.get(fromId) ?? []), { toId, toName, role, validFrom }])
    }
    return byPerson
  })
}

function undecidedChanges(rows: Array<Pick<ProposalRow, 'changes_json'>>): ProposalChange[] {
  return rows.flatMap(changesOf).filter(isUndecided)
}
