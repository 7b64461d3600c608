/**
 * Describes the whole database as one SQL text, a list of added columns and this number.
 * `migrateMemoryDb` runs the text, adds the columns that a table still lacks, then stores the
 * number in `user_version`; `openMemoryDb` refuses a file with a higher one. `CREATE TABLE IF NOT
 * EXISTS` never alters an existing table, so a new column of an old table goes into
 * `LATER_COLUMNS`, through which new files get it too. An index on such a column can't stand in
 * the text, which runs before the column exists. A column added as `NOT NULL` needs a default, as
 * `pinned` has.
 */
export const MEMORY_SCHEMA_VERSION = 1

/** Contentless: a row holds only the tokens of `ftsTokenText`, under its owner's `rid`, and can't be updated. */
const FTS_TABLE_SPEC = `fts5(tok, content='', contentless_delete=1, tokenize='unicode61 remove_diacritics 2')`

/** Columns that older files lack. */
export const LATER_COLUMNS = [
  ['entity_index', 'key_rules', 'INTEGER'],
  ['meetings', 'pipeline_version', 'INTEGER'],
  ['notes', 'title', 'TEXT'],
  ['notes', 'project_id', 'TEXT'],
  ['notes', 'pinned', 'INTEGER NOT NULL DEFAULT 0'],
  ['notes', 'source', 'TEXT'],
  ['notes', 'markdown', 'TEXT'],
  ['notes', 'base_updated_at', 'TEXT'],
] as const

/** Runs at every open. Times are ISO texts in UTC and compare as text; row-types.ts explains the columns. */
export const memorySchemaSql = `
CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);

-- A searchable copy of the identity store's entities

CREATE TABLE IF NOT EXISTS entity_index (
  id TEXT PRIMARY KEY, kind TEXT NOT NULL, name TEXT NOT NULL, name_key TEXT NOT NULL,
  aliases_json TEXT NOT NULL DEFAULT '[]', archived INTEGER NOT NULL DEFAULT 0, updated_at TEXT NOT NULL,
  rid INTEGER
);
CREATE TABLE IF NOT EXISTS entity_keys (key TEXT NOT NULL, entity_id TEXT NOT NULL, PRIMARY KEY (key, entity_id));
CREATE INDEX IF NOT EXISTS entity_keys_entity ON entity_keys (entity_id);
CREATE VIRTUAL TABLE IF NOT EXISTS entity_fts USING ${FTS_TABLE_SPEC};

-- What is remembered

CREATE TABLE IF NOT EXISTS items (
  rid INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE,
  kind TEXT NOT NULL, epistemic TEXT NOT NULL, origin TEXT NOT NULL, status TEXT NOT NULL,
  subject_id TEXT NOT NULL, original_subject_id TEXT NOT NULL, predicate TEXT NOT NULL, statement TEXT NOT NULL,
  object_text TEXT, object_entity_id TEXT, original_object_entity_id TEXT,
  context_project_id TEXT, context_org_id TEXT, valid_from TEXT, valid_to TEXT, observed_at TEXT NOT NULL,
  supersedes TEXT, superseded_by TEXT, conflict_group TEXT,
  confidence REAL NOT NULL DEFAULT 0.7, sticky INTEGER NOT NULL DEFAULT 0,
  owner_id TEXT, counterparty_id TEXT, due_date TEXT, dedupe_key TEXT NOT NULL,
  source_meeting_id TEXT, legacy_fact_id TEXT UNIQUE, proposal_id TEXT,
  created_by TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS items_subject ON items (subject_id, status);
CREATE INDEX IF NOT EXISTS items_subject_predicate ON items (subject_id, predicate);
CREATE INDEX IF NOT EXISTS items_object ON items (object_entity_id);
CREATE INDEX IF NOT EXISTS items_project ON items (context_project_id, status);
CREATE INDEX IF NOT EXISTS items_kind ON items (kind, status, due_date);
CREATE INDEX IF NOT EXISTS items_dedupe ON items (dedupe_key);
CREATE INDEX IF NOT EXISTS items_owner ON items (owner_id, status);
CREATE INDEX IF NOT EXISTS items_counterparty ON items (counterparty_id, status);
CREATE INDEX IF NOT EXISTS items_source_meeting ON items (source_meeting_id);
CREATE VIRTUAL TABLE IF NOT EXISTS items_fts USING ${FTS_TABLE_SPEC};
CREATE VIRTUAL TABLE IF NOT EXISTS items_vocab USING fts5vocab(items_fts, 'row');

CREATE TABLE IF NOT EXISTS relations (
  id TEXT PRIMARY KEY,
  from_id TEXT NOT NULL, original_from_id TEXT NOT NULL, to_id TEXT NOT NULL, original_to_id TEXT NOT NULL,
  type TEXT NOT NULL, label TEXT, role TEXT, context_id TEXT, valid_from TEXT, valid_to TEXT,
  status TEXT NOT NULL, origin TEXT NOT NULL,
  sticky INTEGER NOT NULL DEFAULT 0, confidence REAL NOT NULL DEFAULT 0.7,
  supersedes TEXT, superseded_by TEXT, legacy_relationship_id TEXT UNIQUE, proposal_id TEXT,
  created_by TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS relations_from ON relations (from_id, status);
CREATE INDEX IF NOT EXISTS relations_to ON relations (to_id, status);
CREATE INDEX IF NOT EXISTS relations_context ON relations (context_id);

CREATE TABLE IF NOT EXISTS evidence (
  id TEXT PRIMARY KEY, target_type TEXT NOT NULL, target_id TEXT NOT NULL,
  meeting_id TEXT, utterance_id TEXT, start_sec REAL, end_sec REAL,
  speaker_id INTEGER, speaker_label TEXT, speaker_entity_id TEXT, quote TEXT NOT NULL, note_id TEXT,
  verified INTEGER NOT NULL, legacy INTEGER NOT NULL DEFAULT 0, evidence_key TEXT NOT NULL,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS evidence_target ON evidence (target_type, target_id);
CREATE INDEX IF NOT EXISTS evidence_meeting ON evidence (meeting_id);
CREATE INDEX IF NOT EXISTS evidence_key ON evidence (evidence_key);

CREATE TABLE IF NOT EXISTS notes (
  rid INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, entity_id TEXT, text TEXT NOT NULL,
  legacy INTEGER NOT NULL DEFAULT 0, proposal_id TEXT,
  created_at TEXT NOT NULL, updated_at TEXT NOT NULL, deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS notes_entity ON notes (entity_id);
CREATE VIRTUAL TABLE IF NOT EXISTS notes_fts USING ${FTS_TABLE_SPEC};

CREATE TABLE IF NOT EXISTS proposals (
  id TEXT PRIMARY KEY, source TEXT NOT NULL, source_ref TEXT, status TEXT NOT NULL, title TEXT NOT NULL,
  entity_id TEXT, original_text TEXT, changes_json TEXT NOT NULL, created_at TEXT NOT NULL, decided_at TEXT
);
CREATE INDEX IF NOT EXISTS proposals_status ON proposals (status, created_at);
CREATE INDEX IF NOT EXISTS proposals_entity ON proposals (entity_id, status);

CREATE TABLE IF NOT EXISTS labels (
  id TEXT PRIMARY KEY, type TEXT NOT NULL, label TEXT NOT NULL, created_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS entity_summaries (
  entity_id TEXT PRIMARY KEY, text TEXT NOT NULL, inputs_hash TEXT NOT NULL, updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS entity_candidates (
  name_key TEXT NOT NULL, kind TEXT NOT NULL, name TEXT NOT NULL, meeting_id TEXT NOT NULL,
  speakers INTEGER NOT NULL DEFAULT 0, evidence_json TEXT NOT NULL DEFAULT '[]', seen_at TEXT NOT NULL,
  PRIMARY KEY (name_key, meeting_id)
);
CREATE INDEX IF NOT EXISTS entity_candidates_meeting ON entity_candidates (meeting_id);

-- The index of the meeting library

CREATE TABLE IF NOT EXISTS meetings (
  id TEXT PRIMARY KEY, title TEXT NOT NULL, date TEXT NOT NULL, duration_sec REAL, folder_path TEXT,
  participants_json TEXT NOT NULL DEFAULT '[]', origin TEXT, created_at TEXT, language TEXT,
  excluded INTEGER NOT NULL DEFAULT 0,
  content_hash TEXT, indexed_hash TEXT, extracted_hash TEXT, embedded_hash TEXT, summary_hash TEXT,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS meetings_date ON meetings (date);

CREATE TABLE IF NOT EXISTS segments (
  rid INTEGER PRIMARY KEY, meeting_id TEXT NOT NULL, seq INTEGER NOT NULL,
  start_utterance_id TEXT NOT NULL, end_utterance_id TEXT NOT NULL, start_sec REAL NOT NULL, end_sec REAL NOT NULL,
  speaker_ids_json TEXT NOT NULL, speaker_labels_json TEXT NOT NULL, text TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS segments_meeting ON segments (meeting_id, seq);
CREATE VIRTUAL TABLE IF NOT EXISTS segments_fts USING ${FTS_TABLE_SPEC};
CREATE VIRTUAL TABLE IF NOT EXISTS segments_vocab USING fts5vocab(segments_fts, 'row');

CREATE TABLE IF NOT EXISTS segment_entities (
  segment_rid INTEGER NOT NULL, entity_id TEXT NOT NULL, role TEXT NOT NULL,
  PRIMARY KEY (segment_rid, entity_id, role)
);
CREATE INDEX IF NOT EXISTS segment_entities_entity ON segment_entities (entity_id);

CREATE TABLE IF NOT EXISTS meeting_entities (
  meeting_id TEXT NOT NULL, entity_id TEXT NOT NULL, role TEXT NOT NULL,
  mentions INTEGER NOT NULL DEFAULT 0, first_sec REAL, gist TEXT, origin TEXT NOT NULL,
  PRIMARY KEY (meeting_id, entity_id, role)
);
CREATE INDEX IF NOT EXISTS meeting_entities_entity ON meeting_entities (entity_id);

CREATE TABLE IF NOT EXISTS meeting_speakers (
  meeting_id TEXT NOT NULL, speaker_id INTEGER NOT NULL, label TEXT NOT NULL, entity_id TEXT,
  PRIMARY KEY (meeting_id, speaker_id)
);
CREATE TABLE IF NOT EXISTS meeting_projects (
  meeting_id TEXT NOT NULL, project_id TEXT NOT NULL, score REAL NOT NULL, origin TEXT NOT NULL,
  status TEXT NOT NULL, PRIMARY KEY (meeting_id, project_id)
);
CREATE INDEX IF NOT EXISTS meeting_projects_project ON meeting_projects (project_id, status);

CREATE TABLE IF NOT EXISTS vectors (
  owner_type TEXT NOT NULL, owner_id TEXT NOT NULL, meeting_id TEXT, model TEXT NOT NULL,
  dims INTEGER NOT NULL, scale REAL NOT NULL, vec BLOB NOT NULL, text_hash TEXT NOT NULL,
  created_at TEXT NOT NULL, PRIMARY KEY (owner_type, owner_id)
);
CREATE INDEX IF NOT EXISTS vectors_meeting ON vectors (meeting_id);
CREATE INDEX IF NOT EXISTS vectors_owner_model ON vectors (owner_type, model, meeting_id, created_at);

-- What was changed or removed

CREATE TABLE IF NOT EXISTS tombstones (
  id TEXT PRIMARY KEY, kind TEXT NOT NULL, ref TEXT NOT NULL, name_key TEXT, meeting_cutoff TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS tombstones_ref ON tombstones (kind, ref);
CREATE INDEX IF NOT EXISTS tombstones_name ON tombstones (name_key);

CREATE TABLE IF NOT EXISTS audit (
  id TEXT PRIMARY KEY, at TEXT NOT NULL, actor TEXT NOT NULL, op TEXT NOT NULL,
  target_type TEXT NOT NULL, target_id TEXT NOT NULL, before_json TEXT, after_json TEXT, summary TEXT NOT NULL,
  proposal_id TEXT, undo_token TEXT, undone_at TEXT
);
CREATE INDEX IF NOT EXISTS audit_target ON audit (target_type, target_id, at);
CREATE INDEX IF NOT EXISTS audit_at ON audit (at);
CREATE INDEX IF NOT EXISTS audit_undo ON audit (undo_token);

CREATE TABLE IF NOT EXISTS undo (
  token TEXT PRIMARY KEY, kind TEXT NOT NULL, payload_json TEXT NOT NULL,
  created_at TEXT NOT NULL, expires_at TEXT NOT NULL
);

-- Background work and its cost

CREATE TABLE IF NOT EXISTS jobs (
  id TEXT PRIMARY KEY, kind TEXT NOT NULL, key TEXT NOT NULL UNIQUE, payload_json TEXT NOT NULL,
  state TEXT NOT NULL, attempts INTEGER NOT NULL DEFAULT 0, priority INTEGER NOT NULL,
  next_run_at TEXT NOT NULL, last_error TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS jobs_ready ON jobs (state, next_run_at, priority);

CREATE TABLE IF NOT EXISTS research_tasks (
  id TEXT PRIMARY KEY, question TEXT NOT NULL, title TEXT NOT NULL, origin TEXT NOT NULL,
  origin_meeting_id TEXT, origin_request_id TEXT, parent_task_id TEXT, status TEXT NOT NULL,
  progress_json TEXT NOT NULL, scope_json TEXT NOT NULL, plan_json TEXT, evidence_json TEXT,
  answer TEXT, citations_json TEXT, coverage_json TEXT, result_status TEXT, cost_json TEXT NOT NULL, error TEXT,
  pinned INTEGER NOT NULL DEFAULT 0, redacted INTEGER NOT NULL DEFAULT 0,
  entity_refs_json TEXT NOT NULL DEFAULT '[]',
  created_at TEXT NOT NULL, started_at TEXT, finished_at TEXT, deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS research_status ON research_tasks (status, created_at);

CREATE TABLE IF NOT EXISTS ai_usage (
  id TEXT PRIMARY KEY, at TEXT NOT NULL, task TEXT NOT NULL, ref TEXT, tier TEXT NOT NULL,
  input_tokens INTEGER NOT NULL, output_tokens INTEGER NOT NULL, cached_tokens INTEGER NOT NULL,
  usd REAL NOT NULL, ttft_ms INTEGER, total_ms INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS ai_usage_at ON ai_usage (at, task);

-- Dictation's tables, here so that record sync carries them

CREATE TABLE IF NOT EXISTS dictionary_entries (
  id TEXT PRIMARY KEY, kind TEXT NOT NULL, phrase TEXT NOT NULL, replacement TEXT,
  starred INTEGER NOT NULL DEFAULT 0, source TEXT NOT NULL DEFAULT 'manual', lang TEXT,
  created_at TEXT NOT NULL, updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS dictionary_entries_phrase ON dictionary_entries (phrase);

CREATE TABLE IF NOT EXISTS dictation_history (
  id TEXT PRIMARY KEY, created_at TEXT NOT NULL, updated_at TEXT NOT NULL, payload TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS dictation_history_created ON dictation_history (created_at);
`
