/*
 * Stores where an item or relation was learnt, as quotes from meeting lines or notes, and reads
 * them back. A target holds one row for each combination of meeting, line and note, which
 * `addEvidence` checks before it inserts. The readers join the meetings for dates and titles, and
 * the two conditions at the end let other queries leave out what only excluded meetings taught.
 */
import { evidenceKey } from '../../../common/memory/keys.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EvidenceRow, EvidenceTarget } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { insertRow } from './write-row.ts'

const LONGEST_QUOTE = 300

/** False when the target already has evidence from that line or note. `keyBasis`: the item's dedupe key, or the relation's id. */
export function addEvidence(
  db: MemoryDb,
  targetType: EvidenceTarget,
  targetId: string,
  evidence: Partial<EvidenceRef>,
  keyBasis: string,
): boolean {
  const { meetingId, utteranceId, noteId } = evidence
  // Missing ids count as '' on both sides, because `=` is never true for NULL and a second quote
  // from the same note would get in. Evidence without any id is therefore accepted once per
  // target.
  const known = db.get(
    `SELECT 1 FROM evidence WHERE target_type = ? AND target_id = ?
     AND COALESCE(meeting_id, '') = ? AND COALESCE(utterance_id, '') = ? AND COALESCE(note_id, '') = ?`,
    targetType,
    targetId,
    meetingId ?? '',
    utteranceId ?? '',
    noteId ?? '',
  )
  if (known) return false
  // The key is made from the line's id, or from the note's id if there is no line.
  return insertRow(db, 'evidence', {
    id: newId('ev'),
    target_type: targetType,
    target_id: targetId,
    meeting_id: meetingId,
    utterance_id: utteranceId,
    start_sec: evidence.startSec,
    end_sec: evidence.endSec,
    speaker_id: evidence.speakerId,
    speaker_label: evidence.speakerLabel,
    speaker_entity_id: evidence.speakerEntityId,
    quote: (evidence.quote ?? '').slice(0, LONGEST_QUOTE),
    note_id: noteId,
    verified: Boolean(evidence.verified),
    legacy: Boolean(evidence.legacy),
    evidence_key: evidenceKey(meetingId, utteranceId ?? noteId, keyBasis),
    created_at: nowIso(),
  })
}

/** Oldest first. */
export function evidenceForTarget(db: MemoryDb, targetType: EvidenceTarget, targetId: string): EvidenceRow[] {
  // The LEFT JOIN keeps evidence without a meeting, such as a note's, which is sorted by when it
  // was stored. The id settles ties, so the order is stable.
  return db.all<EvidenceRow>(
    `SELECT e.* FROM evidence e LEFT JOIN meetings m ON m.id = e.meeting_id
     WHERE e.target_type = ? AND e.target_id = ?
     ORDER BY COALESCE(m.date, e.created_at), COALESCE(e.start_sec, 0), e.created_at, e.id`,
    targetType,
    targetId,
  )
}

/** Whether a meeting after that time spoke of the item. */
export function wasHeardAfter(db: MemoryDb, itemId: string, time: string): boolean {
  // Evidence from notes doesn't count, as the join needs a meeting. One dated exactly `time` isn't
  // later.
  const later = db.get(
    `SELECT 1 FROM evidence e JOIN meetings m ON m.id = e.meeting_id
     WHERE e.target_type = 'item' AND e.target_id = ? AND m.date > ?`,
    itemId,
    time,
  )
  return later !== undefined
}

export function deleteEvidenceOf(db: MemoryDb, targetType: EvidenceTarget, targetId: string): void {
  db.run('DELETE FROM evidence WHERE target_type = ? AND target_id = ?', targetType, targetId)
}

export function evidenceViews(db: MemoryDb, rows: EvidenceRow[]): EvidenceRef[] {
  return rows.map(row => {
    const meeting = db.get<{ title: string; date: string }>(
      'SELECT title, date FROM meetings WHERE id = ?',
      row.meeting_id,
    )
    // Title and date are left out when the meeting's row isn't found. `noteId` and `legacy` appear
    // only when set, but `verified` is there even when false.
    return {
      meetingId: row.meeting_id,
      ...(meeting && { meetingTitle: meeting.title, meetingDate: meeting.date }),
      utteranceId: row.utterance_id,
      startSec: row.start_sec,
      endSec: row.end_sec,
      speakerId: row.speaker_id,
      speakerLabel: row.speaker_label,
      speakerEntityId: row.speaker_entity_id,
      quote: row.quote,
      ...(row.note_id ? { noteId: row.note_id } : {}),
      verified: Boolean(row.verified),
      ...(row.legacy ? { legacy: true } : {}),
    }
  })
}

/** A condition on a row of `items` or `relations`: false when it is known only from meetings that the user excluded. */
const notExcluded = (target: 'item' | 'relation') => `(
  SELECT MIN(COALESCE(m.excluded, 0)) FROM evidence e LEFT JOIN meetings m ON m.id = e.meeting_id
  WHERE e.target_type = '${target}' AND e.target_id = ${target}s.id) IS NOT 1`

/**
 * One meeting that isn't excluded is enough: flags 1 and 0 have the minimum 0, which passes, while
 * 1 and 1 give 1, which fails. Evidence without a meeting counts as 0, and no evidence at all
 * gives NULL, which passes, too. The outer query must use the table under its own name, without an
 * alias.
 */
export const ITEM_NOT_EXCLUDED = notExcluded('item')
export const RELATION_NOT_EXCLUDED = notExcluded('relation')
