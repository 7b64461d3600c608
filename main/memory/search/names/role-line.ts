import type { MemoryDb } from '../../db/memory-db.ts'
import type { RelationRow } from '../../db/row-types.ts'
import { ITEM_NOT_EXCLUDED, RELATION_NOT_EXCLUDED } from '../../rows/evidence.ts'
import type { NameResolver } from '../../rows/names.ts'
import { pendingEmployment } from '../../rows/proposals.ts'
import { holdsNow } from '../../rows/relations.ts'
import type { CandidateEvidence } from './candidates.ts'

/** One line that tells namesakes apart: "CTO, NewCo". */
export function roleDisambiguator(db: MemoryDb, entityId: string, names: NameResolver): string | null {
  const job = (role: string | null, organisation: string | null) =>
    [role, organisation].filter(Boolean).join(', ')
  const employment = db.get<RelationRow>(
    `SELECT * FROM relations WHERE from_id = ? AND type = 'works_at' AND ${holdsNow()}
     AND ${RELATION_NOT_EXCLUDED} ORDER BY COALESCE(valid_from, created_at) DESC LIMIT 1`,
    entityId,
  )
  const current = employment && job(employment.role, names.name(employment.to_id))
  const pending = pendingEmployment(db, entityId, { skipExcluded: true })
  if (pending) {
    const proposed = job(pending.role, pending.toId ? names.name(pending.toId) : pending.toName)
    return `${proposed} (newer, unconfirmed)${current ? `; before: ${current}` : ''}`
  }
  return (
    current ??
    db.scalar<string | null>(
      `SELECT object_text FROM items WHERE subject_id = ? AND ${holdsNow('items')} AND predicate IN ('role', 'title')
       AND ${ITEM_NOT_EXCLUDED} ORDER BY sticky DESC, updated_at DESC LIMIT 1`,
      entityId,
    ) ??
    null
  )
}

/** A candidate's name and attendance, with whatever else the caller knows of them. */
export function candidateEvidence(
  db: MemoryDb,
  names: NameResolver,
  entityId: string,
  known: Partial<CandidateEvidence>,
): CandidateEvidence {
  const attended = db.get<Pick<CandidateEvidence, 'lastMetAt' | 'sharedMeetings'>>(
    `SELECT MAX(m.date) AS lastMetAt, COUNT(*) AS sharedMeetings
     FROM meeting_entities e JOIN meetings m ON m.id = e.meeting_id WHERE e.entity_id = ? AND e.role = 'attendee'`,
    entityId,
  )!
  return {
    entityId,
    name: names.name(entityId),
    disambiguator: null,
    ...attended,
    coAttendeeOverlap: 0,
    voiceScore: null,
    ...known,
  }
}
