import type { VaultEntityKind } from '../../../common/identity/vault-store.ts'
import type { ProposalSource, ProposalStatus } from '../../../common/memory/proposals.ts'
import type {
  Epistemic,
  ItemKind,
  ItemStatus,
  MemoryOrigin,
  RelationStatus,
  RelationType,
} from '../../../common/memory/records.ts'

/** SQLite's boolean. */
export type Flag = 0 | 1

export type EntityRow = {
  id: string
  kind: VaultEntityKind
  name: string
  name_key: string
  aliases_json: string
  archived: Flag
  updated_at: string
  rid: number | null
  /** By which version of the rules its keys were made. */
  key_rules: number | null
}

/** What items and relations have in common. */
type LearnedRow = {
  id: string
  origin: MemoryOrigin
  valid_from: string | null
  valid_to: string | null
  supersedes: string | null
  superseded_by: string | null
  confidence: number
  sticky: Flag
  proposal_id: string | null
  /** "user", "chat", "migration", "extraction:" and a meeting id, or "note:" and a note id. */
  created_by: string
  created_at: string
  updated_at: string
}

export type ItemRow = LearnedRow & {
  rid: number
  kind: ItemKind
  epistemic: Epistemic
  status: ItemStatus
  /** Follows merges; the "original" columns don't, so that an unmerge knows what to move back. */
  subject_id: string
  original_subject_id: string
  predicate: string
  statement: string
  object_text: string | null
  object_entity_id: string | null
  original_object_entity_id: string | null
  context_project_id: string | null
  context_org_id: string | null
  observed_at: string
  /** Shared by items that contradict each other. */
  conflict_group: string | null
  owner_id: string | null
  counterparty_id: string | null
  due_date: string | null
  dedupe_key: string
  source_meeting_id: string | null
  legacy_fact_id: string | null
}

export type RelationRow = LearnedRow & {
  from_id: string
  original_from_id: string
  to_id: string
  original_to_id: string
  type: RelationType
  label: string | null
  role: string | null
  context_id: string | null
  status: RelationStatus
  legacy_relationship_id: string | null
}

export type EvidenceTarget = 'item' | 'relation'

export type EvidenceRow = {
  id: string
  target_type: EvidenceTarget
  target_id: string
  meeting_id: string | null
  utterance_id: string | null
  start_sec: number | null
  end_sec: number | null
  speaker_id: number | null
  speaker_label: string | null
  speaker_entity_id: string | null
  quote: string
  note_id: string | null
  verified: Flag
  legacy: Flag
  evidence_key: string
  created_at: string
}

export type NoteRow = {
  rid: number
  id: string
  entity_id: string | null
  text: string
  legacy: Flag
  proposal_id: string | null
  created_at: string
  updated_at: string
  deleted_at: string | null
  title: string | null
  project_id: string | null
  pinned: Flag
  source: string | null
  markdown: string | null
  /** The version that the last local edit started from. */
  base_updated_at: string | null
}

export type ProposalRow = {
  id: string
  source: ProposalSource
  source_ref: string | null
  status: ProposalStatus
  title: string
  entity_id: string | null
  original_text: string | null
  changes_json: string
  created_at: string
  decided_at: string | null
}

/** A stage is done for a meeting when its hash equals `content_hash`. */
export type MeetingRow = {
  id: string
  title: string
  date: string
  duration_sec: number | null
  folder_path: string | null
  participants_json: string
  origin: string | null
  created_at: string | null
  language: string | null
  excluded: Flag
  content_hash: string | null
  indexed_hash: string | null
  extracted_hash: string | null
  embedded_hash: string | null
  summary_hash: string | null
  updated_at: string
  pipeline_version: number | null
}

export type SegmentRow = {
  rid: number
  meeting_id: string
  seq: number
  start_utterance_id: string
  end_utterance_id: string
  start_sec: number
  end_sec: number
  speaker_ids_json: string
  speaker_labels_json: string
  text: string
}

export type MeetingEntityRow = {
  meeting_id: string
  entity_id: string
  role: 'attendee' | 'mentioned'
  mentions: number
  first_sec: number | null
  gist: string | null
  /** Indexing rebuilds the rows of origin "index", "speaker" and "attendance", and keeps the others. */
  origin: string
}

export type MeetingSpeakerRow = {
  meeting_id: string
  speaker_id: number
  label: string
  entity_id: string | null
}

export type MeetingProjectRow = {
  meeting_id: string
  project_id: string
  score: number
  origin: 'auto' | 'user'
  status: 'active' | 'pending' | 'rejected'
}

export type AuditRow = {
  id: string
  at: string
  actor: string
  op: string
  target_type: string
  target_id: string
  before_json: string | null
  after_json: string | null
  summary: string
  proposal_id: string | null
  undo_token: string | null
  undone_at: string | null
}
