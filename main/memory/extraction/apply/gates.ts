import { normalizeNameKey } from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { evidenceKey, wordlessKey } from '../../../../common/memory/keys.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { nowIso } from '../../db/times.ts'
import { entityNames } from '../../rows/entities.ts'
import {
  aiMemoryCutoff,
  hasTombstone,
  isEvidenceTombstoned,
  isLineClosed,
  lineCorrectedAt,
  nameTombstone,
  valueKey,
} from '../../rows/tombstones.ts'
import { toldKey } from './earlier-reading.ts'
import type { ApplyContext, ApplyRun } from './run.ts'

/** What the user deleted doesn't come back from the meetings that were held before. */

/** A note is always new; a meeting counts from when it entered the library. */
function predates({ meeting }: ApplyContext, cutoff: string | null | undefined): boolean {
  return Boolean(meeting && cutoff && cutoff > (meeting.createdAt || meeting.date || nowIso()))
}

export function isBlockedSubject(run: ApplyContext, id: string): boolean {
  const { db, meeting } = run
  if (hasTombstone(db, 'entity', id) || predates(run, aiMemoryCutoff(db, id))) return true
  const name = id.startsWith('name:')
    ? id.slice('name:'.length)
    : meeting?.roster.find(({ speakerId }) => id === `speaker:${meeting.id}:${speakerId}`)?.label
  const tombstone = name ? nameTombstone(db, name) : undefined
  return tombstone?.kind === 'name' && predates(run, tombstone.meeting_cutoff ?? tombstone.created_at)
}

/** Said by or about somebody whose memories were deleted. */
export function matchesDeletedMemory(
  run: ApplyContext,
  texts: ReadonlyArray<string | null>,
  evidence: readonly EvidenceRef[],
): boolean {
  const text = texts.join('\n').toLowerCase()
  return run.db
    .all<{ ref: string; cutoff: string }>(
      `SELECT ref, COALESCE(meeting_cutoff, created_at) AS cutoff FROM tombstones WHERE kind = 'ai_memory'`,
    )
    .filter(({ cutoff }) => predates(run, cutoff))
    .some(({ ref }) => {
      return (
        evidence.some(({ speakerEntityId }) => speakerEntityId === ref) ||
        entityNames(run.db, ref).some(name => isDistinctiveName(name) && text.includes(name.toLowerCase()))
      )
    })
}

/** A single Latin word is too often somebody else's name, or no name. */
const isDistinctiveName = (name: string) => /\s|[\u3040-\u30ff\u4e00-\u9fff]{2}/.test(name.trim())

/** What others say about the user is not stored. */
export function isHearsayAboutUser(
  run: ApplyContext,
  subjectId: string,
  evidence: readonly EvidenceRef[],
): boolean {
  return (
    run.meeting !== null &&
    subjectId === SELF_ID &&
    !evidence.some(({ speakerEntityId }) => speakerEntityId === SELF_ID)
  )
}

/** The user rejected this statement from one of these lines. */
export function wasRejected(db: MemoryDb, dedupeKey: string, evidence: readonly EvidenceRef[]): boolean {
  return evidence.some(entry =>
    isEvidenceTombstoned(db, evidenceKey(entry.meetingId, entry.utteranceId ?? entry.noteId, dedupeKey)),
  )
}

/**
 * The user rejected, deleted or corrected what one of these lines said of the subject, in whatever form it was put
 * then. What else the earlier reading found there passes.
 */
export function wasRemovedFromLine(
  { db, meeting }: ApplyRun,
  { kind, predicate, value }: { kind: string; predicate: string; value?: string },
  subjectIds: readonly string[],
  evidence: readonly EvidenceRef[],
): boolean {
  const isValueRemoved =
    value !== undefined &&
    subjectIds.some(id => isEvidenceTombstoned(db, valueKey(meeting?.id ?? null, id, value)))
  // here or on another device; a meeting that returns from the trash has lost all else that its lines gave
  const wasRead = meeting !== null && (meeting.readBefore || meeting.told.size > 0)
  return evidence.some(line => {
    const { meetingId, utteranceId } = line
    if (!utteranceId) return false
    const correctedAt = lineCorrectedAt(db, line)
    const isRemoved = subjectIds.some(id => {
      const key = evidenceKey(meetingId, utteranceId, wordlessKey(id, { kind, predicate }))
      return isEvidenceTombstoned(db, key, correctedAt)
    })
    if (isRemoved) return true
    if (meeting?.told.has(toldKey(utteranceId, predicate))) return false
    return isValueRemoved || (wasRead && isLineClosed(db, line, subjectIds, correctedAt))
  })
}

/** Keys hold the subject's id of their day, which may have been a placeholder or a contact that was merged since. */
export function idsOverTime({ meeting, mergedInto }: ApplyContext, id: string, written: string): string[] {
  const speakers = meeting?.roster.filter(({ entityId }) => entityId === id) ?? []
  return [
    ...new Set([
      id,
      `name:${written}`,
      `ambiguous:${normalizeNameKey(written)}`,
      ...speakers.map(({ speakerId }) => `speaker:${meeting?.id}:${speakerId}`),
      ...[...mergedInto.keys()].filter(formerId => mergedInto.get(formerId) === id),
    ]),
  ]
}
