/*
 * Builds what is shown and weighed for one candidate of a name: a line with role and organisation,
 * and the facts of shared meetings. The two functions don't call each other; resolveQueryEntities
 * passes the line from the first into the second as part of what it knows.
 */
import type { MemoryDb } from '../../db/memory-db.ts'
import { currentJob } from '../../rows/jobs.ts'
import type { NameResolver } from '../../rows/names.ts'
import { pendingEmployment } from '../../rows/proposals.ts'
import type { CandidateEvidence } from './candidates.ts'

const WORDS = {
  en: { and: ', ', unconfirmed: ' (newer, unconfirmed)', before: '; before: ' },
  ja: { and: '、', unconfirmed: '（確認待ち）', before: '、以前は' },
}

/** One line that tells namesakes apart: "CTO, NewCo". */
export function roleDisambiguator(db: MemoryDb, entityId: string, names: NameResolver): string | null {
  const { and, unconfirmed, before } = WORDS[names.lang]
  const job = (role: string | null, organisation: string | null) =>
    [role, organisation].filter(Boolean).join(and)
  const known = { skipExcluded: true }
  const { employment, role } = currentJob(db, entityId, known)
  // With neither role nor employer the joined text is empty, and becomes null.
  const current = job(role, employment ? names.name(employment.to_id) : null) || null
  const pending = pendingEmployment(db, entityId, known)
  if (pending) {
    const proposed = job(pending.role, pending.toId ? names.name(pending.toId) : pending.toName)
    // The earlier job follows only if an employment is on record; a role alone isn't repeated
    // after the proposed one.
    return `${proposed}${unconfirmed}${employment ? `${before}${current}` : ''}`
  }
  return current
}

/** A candidate's name and attendance, with whatever else the caller knows of them. */
export function candidateEvidence(
  db: MemoryDb,
  names: NameResolver,
  entityId: string,
  known: Partial<CandidateEvidence>,
): CandidateEvidence {
  // An aggregate without GROUP BY gives one row even for somebody who attended nothing, with a
  // null date and a count of 0.
  const attended = db.get<Pick<CandidateEvidence, 'lastMetAt' | 'sharedMeetings'>>(
    `SELECT MAX(m.date) AS lastMetAt, COUNT(*) AS sharedMeetings
     FROM meeting_entities e JOIN meetings m ON m.id = e.meeting_id WHERE e.entity_id = ? AND e.role = 'attendee'`,
    entityId,
  )!
  // What the caller knows is spread last, so it replaces the defaults.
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
