import { normalizeNameKey, textKey } from '../../../../common/identity/name-key.ts'
import type { EntityKind } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { ftsPhraseQuery } from '../../../../common/search/full-text.ts'
import { distinctValues, parseJson } from '../../../../common/values.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { EntityRow, SegmentRow } from '../../db/row-types.ts'
import { listEntityRows, rowAliases } from '../../rows/entities.ts'
import { MOST_PROJECT_LINES, mergeEvidence } from '../../rows/waiting-changes.ts'
import { containsName, isLatinText } from '../../rules/name-in-text.ts'
import { mayBeName } from '../../rules/plausible-names.ts'
import { STOP_WORDS } from '../../rules/word-lists.ts'
import { isNameVariant, nameKeyWithoutHonorific } from '../../search/names/name-variants.ts'
import type { SourceMeeting } from './run.ts'

export interface NameCandidate {
  kind: EntityKind
  name: string
  /** What a project was called until now. */
  formerName?: string
  evidence: EvidenceRef[]
}

/** The firm IT isn't named by every "it". */
const isSaid = (name: string, text: string) =>
  containsName(textKey(text), normalizeNameKey(name)) &&
  (!/^\p{Lu}+$/u.test(name) || !STOP_WORDS.has(name.toLowerCase()) || text.includes(name))

/**
 * A name heard in a meeting is proposed only when it is no misspelling of a known one, was really said, and two speakers or two meetings agree. Until then it is remembered. Null: not proposed.
 */
export function gateNewName(
  db: MemoryDb,
  meeting: SourceMeeting,
  heard: NameCandidate,
): NameCandidate | null {
  const { kind, name } = heard
  const isProject = kind === 'project'
  const key = nameKeyWithoutHonorific(name)
  if (!key || !mayBeName(name, kind) || isVariantOfKnown(db, meeting, name, kind)) return null
  const lines = meeting.utterances.filter(({ text }) => isSaid(name, text))
  if (lines.length === 0) return null
  const speakers = new Set(lines.map(({ speakerId }) => speakerId).filter(id => id >= 0)).size

  const earlier = db.column(
    'SELECT evidence_json FROM entity_candidates WHERE name_key = ? AND meeting_id <> ? ORDER BY seen_at LIMIT 20',
    key,
    meeting.id,
  )
  // a first name alone turns up in unrelated meetings
  const searchable = kind !== 'person' || !isLatinText(name) || name.includes(' ')
  const otherMeetings = earlier.length || (searchable ? meetingsMentioning(db, name, meeting.id) : 0)
  db.run(
    `INSERT INTO entity_candidates (name_key, kind, name, meeting_id, speakers, evidence_json, seen_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET kind = excluded.kind, name = excluded.name, evidence_json = excluded.evidence_json,
       speakers = MAX(speakers, excluded.speakers)`,
    key,
    kind,
    name,
    meeting.id,
    speakers,
    JSON.stringify(heard.evidence.slice(0, isProject ? MOST_PROJECT_LINES : 2)),
    meeting.date,
  )
  if ((otherMeetings === 0 && speakers < 2) || hasBetterSpelling(db, key, name, otherMeetings + 1))
    return null
  const earlierEvidence = earlier.map(parseJson).filter(Array.isArray).flat()
  return {
    ...heard,
    evidence: mergeEvidence(heard.evidence, earlierEvidence, isProject ? MOST_PROJECT_LINES : undefined),
  }
}

/** How many meetings other than `exceptId` have the name in their transcript; two are enough. */
function meetingsMentioning(db: MemoryDb, name: string, exceptId: string): number {
  const match = ftsPhraseQuery(name)
  if (!match) return 0
  // the passages of a meeting match by its title, too, and may be many
  const meetings = db
    .all<Pick<SegmentRow, 'meeting_id' | 'text'>>(
      `SELECT meeting_id, text FROM segments_fts JOIN segments ON rid = segments_fts.rowid
       WHERE segments_fts MATCH ? AND meeting_id <> ? ORDER BY text NOT LIKE ? LIMIT 60`,
      match,
      exceptId,
      `%${name}%`,
    )
    .filter(({ text }) => isSaid(name, text))
  return Math.min(2, distinctValues(meetings.map(row => row.meeting_id)).length)
}

/** A meeting may bring dozens of names, and there may be thousands of contacts. */
const knownNames = new WeakMap<SourceMeeting, Array<Pick<EntityRow, 'kind' | 'name'>>>()

function isVariantOfKnown(db: MemoryDb, meeting: SourceMeeting, name: string, kind: EntityKind): boolean {
  const family = kind === 'person' ? ['person'] : ['org', 'project']
  const known =
    knownNames.get(meeting) ??
    listEntityRows(db).flatMap(entity =>
      [entity.name, ...rowAliases(entity)].map(each => ({ kind: entity.kind, name: each })),
    )
  knownNames.set(meeting, known)
  return known.some(each => family.includes(each.kind) && isNameVariant(each.name, name))
}

function hasBetterSpelling(db: MemoryDb, key: string, name: string, meetings: number): boolean {
  return db
    .column(
      `SELECT name FROM entity_candidates WHERE name_key <> ? AND substr(name_key, 1, 1) = substr(?, 1, 1)
       GROUP BY name_key HAVING COUNT(*) > ?`,
      key,
      key,
      meetings,
    )
    .some(other => isNameVariant(other, name))
}
