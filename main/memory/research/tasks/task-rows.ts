/*
 * Stores research tasks as rows of one table and turns those rows into the objects that callers
 * get. Structured data sits in columns whose names end in _json: writes serialise by that suffix,
 * and reads tolerate text that doesn't hold the expected shape by falling back to defaults, an
 * empty scope or null. A redacted task keeps its row, but an update through here clears its
 * answer, citations and evidence, and the view shows neither answer nor citations.
 */
import type {
  ResearchCost,
  ResearchOrigin,
  ResearchProgress,
  ResearchStartRequest,
  ResearchStatus,
  ResearchTask,
} from '../../../../common/memory/research.ts'
import type { SearchStatus } from '../../../../common/memory/search.ts'
import { isRecord, parseJson } from '../../../../common/values.ts'
import type { MemoryDb, SqlValue } from '../../db/memory-db.ts'
import type { Flag } from '../../db/row-types.ts'
import { NO_COST } from './model-cost.ts'

export type TaskRow = {
  id: string
  question: string
  title: string
  origin: ResearchOrigin
  origin_meeting_id: string | null
  origin_request_id: string | null
  parent_task_id: string | null
  status: ResearchStatus
  progress_json: string
  scope_json: string
  plan_json: string | null
  evidence_json: string | null
  answer: string | null
  citations_json: string | null
  coverage_json: string | null
  result_status: SearchStatus | null
  cost_json: string
  error: string | null
  pinned: Flag
  redacted: Flag
  entity_refs_json: string
  created_at: string
  started_at: string | null
  finished_at: string | null
  deleted_at: string | null
}

/** Columns to write; those that hold JSON are given as values. */
export type TaskChange = {
  /**
   * The suffix settles the type here and the serialising in taskColumns, so a new JSON column must
   * end in _json: progress_json takes an object, while status takes its plain value.
   */
  [Column in keyof TaskRow]?: Column extends `${string}_json` ? object : TaskRow[Column]
}

export interface ResearchScope extends Pick<ResearchStartRequest, 'entityIds' | 'projectIds' | 'timeRange'> {
  /** Restarts after an interruption. */
  attempts?: number
  /** Rows are synchronised while they run; only the device that started one may resume it. */
  deviceId?: string
  /** For a meeting that is still being recorded and so not in the memory. */
  originMeetingTitle?: string
  originMeetingDate?: string
}

export interface ResearchFilter {
  originMeetingId?: string
  status?: ResearchStatus
  limit?: number
}

export const NO_PROGRESS: ResearchProgress = {
  step: 'queued',
  meetingsSearched: 0,
  meetingsTotal: 0,
  meetingsRead: 0,
  passagesFound: 0,
}
export const NO_RESEARCH_COST: ResearchCost = { ...NO_COST, aiUses: 0 }

/** Removed tasks too. */
export function getTaskRow(db: MemoryDb, id: string): TaskRow | undefined {
  return db.get<TaskRow>('SELECT * FROM research_tasks WHERE id = ?', id)
}

/** Pinned ones first, then the newest. */
export function listResearch(
  db: MemoryDb,
  { originMeetingId, status, limit = 50 }: ResearchFilter = {},
): ResearchTask[] {
  // An empty or missing filter becomes NULL and switches its condition off. The limit is cut to a
  // whole number from 1 to 200: 2.7 gives 2, 0 and NaN give 1, and 500 gives 200.
  return db
    .all<TaskRow>(
      `SELECT * FROM research_tasks
       WHERE deleted_at IS NULL AND (?1 IS NULL OR origin_meeting_id = ?1) AND (?2 IS NULL OR status = ?2)
       ORDER BY pinned DESC, created_at DESC, id DESC LIMIT ?3`,
      originMeetingId || null,
      status || null,
      Math.min(200, Math.max(1, Math.floor(limit) || 1)),
    )
    .map(researchTaskView)
}

export function taskColumns(change: TaskChange): Record<string, SqlValue> {
  return Object.fromEntries(
    Object.entries(change).map(([column, value]) => [
      column,
      column.endsWith('_json') ? JSON.stringify(value) : (value as SqlValue),
    ]),
  )
}

export function updateTaskRow(db: MemoryDb, id: string, change: TaskChange): void {
  // The change must name at least one column, since the SET list is built from its keys. Keys and
  // values come from the same object, so placeholders and values line up, with the id last.
  const columns = taskColumns(change)
  const assignments = Object.keys(columns).map(column => `${column} = ?`)
  // Both statements share a transaction, so a run that finishes after its task was redacted can't
  // leave its answer behind.
  db.tx(() => {
    db.run(`UPDATE research_tasks SET ${assignments.join(', ')} WHERE id = ?`, ...Object.values(columns), id)
    // somebody in it may have been deleted for good while it ran
    db.run(
      'UPDATE research_tasks SET answer = NULL, citations_json = NULL, evidence_json = NULL WHERE id = ? AND redacted = 1',
      id,
    )
  })
}

export function scopeOf(row: TaskRow): ResearchScope {
  return recordIn(row.scope_json) ?? {}
}

/** Lenient, since rows also come from other devices. */
export function researchTaskView(row: TaskRow): ResearchTask {
  const citations = row.redacted ? null : parseJson(row.citations_json ?? '')
  // In the merged objects the later spread wins: a stored step beats the row's status, which beats
  // 'queued'. A null from recordIn spreads to nothing, so the defaults stand.
  return {
    id: row.id,
    question: row.question,
    title: row.title,
    origin: row.origin,
    originMeetingId: row.origin_meeting_id,
    originRequestId: row.origin_request_id,
    parentTaskId: row.parent_task_id,
    status: row.status,
    progress: { ...NO_PROGRESS, step: row.status, ...recordIn<ResearchProgress>(row.progress_json) },
    createdAt: row.created_at,
    startedAt: row.started_at,
    finishedAt: row.finished_at,
    answer: row.redacted ? null : row.answer,
    citations: Array.isArray(citations) ? citations : [],
    coverage: recordIn(row.coverage_json),
    resultStatus: row.result_status,
    cost: { ...NO_RESEARCH_COST, ...recordIn<ResearchCost>(row.cost_json) },
    error: row.error,
    pinned: Boolean(row.pinned),
    redacted: Boolean(row.redacted),
  }
}

function recordIn<T>(json: string | null): T | null {
  // A missing column is parsed as an empty string, and arrays or plain values are expected to fail
  // the record check.
  const value = parseJson(json ?? '')
  return isRecord(value) ? (value as T) : null
}
