/*
 * Keeps the queue of research tasks, with the database row as the record of each task's state.
 * Starting a task stores a row and queues its id; a pump then starts runs while fewer than three
 * are going, and each finished run wakes the pump again. Updates go through one method that writes
 * the row and pushes the new view, and that does nothing once the runner is closed. Recovery after
 * a restart relies on the states that closing, or a crash, left in the rows.
 */
import { HOUR_MS } from '../../../../common/clock.ts'
import type {
  ResearchStartRequest,
  ResearchStatus,
  ResearchTask,
} from '../../../../common/memory/research.ts'
import { inBackground } from '../../../basics/in-background.ts'
import { CodedError } from '../../../basics/requests.ts'
import type { MemoryContext } from '../../context/context.ts'
import { ID_LIST, idList } from '../../db/id-list.ts'
import { newId } from '../../db/ids.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { deviceId } from '../../db/meta.ts'
import { nowIso, utcDayOf } from '../../db/times.ts'
import { getMeetingRow } from '../../rows/meetings.ts'
import { insertRow } from '../../rows/write-row.ts'
import {
  getTaskRow,
  listResearch,
  NO_PROGRESS,
  NO_RESEARCH_COST,
  type ResearchFilter,
  type ResearchScope,
  researchTaskView,
  scopeOf,
  type TaskChange,
  type TaskRow,
  taskColumns,
  updateTaskRow,
} from '../tasks/task-rows.ts'
import type { ResearchAnchor } from './prompts.ts'
import { ResearchRun } from './research-run.ts'

const RESEARCH_MAX_RUNNING = 3
const RESEARCH_MAX_PER_HOUR = 12
const RESEARCH_MAX_PER_DAY = 60
/**
 * The states that can still be cancelled, that closing turns into a final or interrupted one, and
 * that recovery looks for.
 */
const ACTIVE: readonly ResearchStatus[] = ['queued', 'planning', 'searching', 'reading', 'writing']

/** The research tasks of one open memory: takes them in, runs three at a time and resumes them after a restart. */
export class ResearchRunner {
  readonly #ctx: MemoryContext
  readonly #db: MemoryDb
  /**
   * Ids only. A cancelled task stays in here, and `#pump` skips it after reading its row again.
   */
  readonly #queue: string[] = []
  readonly #running = new Map<string, AbortController>()
  /** By task: the lines of a meeting that isn't in the memory yet. After a restart the task goes without them. */
  readonly #liveLines = new Map<string, string[]>()
  #isClosed = false

  constructor(ctx: MemoryContext) {
    this.#ctx = ctx
    this.#db = ctx.db
  }

  start(request: ResearchStartRequest): ResearchTask {
    if (typeof request?.question !== 'string' || !request.question.trim())
      throw new CodedError('question-required', 'question-required')
    // One time serves both the limit check and `created_at`.
    const now = nowIso()
    this.#checkRateLimits(now)
    const { entityIds, projectIds, timeRange, originMeetingId } = request
    const id = newId('rt')
    const question = request.question.trim().slice(0, 2_000)
    // `attempts` and `deviceId` are for `recover`: the first allows a single retry, the second
    // keeps a device from resuming another's task.
    const scope: ResearchScope = {
      entityIds,
      projectIds,
      timeRange,
      attempts: 0,
      deviceId: deviceId(this.#db),
    }
    // Kept with the task so that `anchorOf` can name the meeting even when the database has no row
    // for it.
    if (originMeetingId) {
      scope.originMeetingTitle = request.originMeetingTitle?.slice(0, 200)
      scope.originMeetingDate = request.originMeetingDate?.slice(0, 40)
    }
    const columns = taskColumns({
      id,
      question,
      title: question.slice(0, 80),
      origin: request.origin,
      origin_meeting_id: originMeetingId,
      origin_request_id: request.originRequestId,
      parent_task_id: request.parentTaskId,
      status: 'queued',
      progress_json: NO_PROGRESS,
      scope_json: scope,
      cost_json: NO_RESEARCH_COST,
      entity_refs_json: entityIds ?? [],
      created_at: now,
    })
    // The row must exist before the id is queued, because `#pump` reads the task from the
    // database.
    insertRow(this.#db, 'research_tasks', columns)
    if (request.originLines?.length) this.#liveLines.set(id, request.originLines)
    this.#enqueue(id)
    return this.#emit(id)!
  }

  list(filter: ResearchFilter): ResearchTask[] {
    return listResearch(this.#db, filter)
  }

  get(id: string): ResearchTask | null {
    const row = getTaskRow(this.#db, id)
    return row && !row.deleted_at ? researchTaskView(row) : null
  }

  /** A running task becomes "cancelled" when its run has stopped. */
  cancel(id: string): boolean {
    const row = getTaskRow(this.#db, id)
    if (!row || !ACTIVE.includes(row.status)) return false
    this.#liveLines.delete(id)
    const running = this.#running.get(id)
    // Aborting only asks the run to stop; the run writes "cancelled" itself. A waiting task has no
    // run to do so, so its row is changed here.
    if (running) running.abort()
    else this.#update(id, { status: 'cancelled', finished_at: nowIso() })
    return true
  }

  remove(id: string): boolean {
    if (!getTaskRow(this.#db, id)) return false
    // Cancelling comes first so that no run goes on for a removed task. For a finished task it
    // changes nothing. The row stays with a deletion mark, and `#emit` pushes nothing for it from
    // then on.
    this.cancel(id)
    this.#update(id, { deleted_at: nowIso() })
    return true
  }

  pin(id: string, pinned: boolean): boolean {
    if (!getTaskRow(this.#db, id)) return false
    this.#update(id, { pinned: pinned ? 1 : 0 })
    return true
  }

  /** A task that a crash or a quit cut off runs once more from its beginning; cut off again, it stays "interrupted". */
  recover(): void {
    const rows = this.#db.all<TaskRow>(
      `SELECT * FROM research_tasks WHERE deleted_at IS NULL AND status IN ${ID_LIST} ORDER BY id`,
      idList([...ACTIVE, 'interrupted']),
    )
    for (const row of rows) {
      const scope = scopeOf(row)
      // A row without a device id is treated as this device's own.
      if (scope.deviceId && scope.deviceId !== deviceId(this.#db)) continue
      // A task that was only waiting is queued again without using up its retry.
      if (row.status === 'queued') {
        this.#enqueue(row.id)
        continue
      }
      if (row.status !== 'interrupted') this.#update(row.id, { status: 'interrupted' })
      // With `attempts` at 0 the task is queued again and gets 1; cut off a second time, it stops
      // here and stays "interrupted".
      if (scope.attempts) continue
      this.#update(row.id, {
        status: 'queued',
        scope_json: { ...scope, attempts: 1 },
        progress_json: NO_PROGRESS,
      })
      this.#enqueue(row.id)
    }
  }

  /** To be called while the database is still open. Waiting tasks stay queued for the next start. */
  close(): void {
    // Must come first: from here on `#update` writes nothing, so an aborted run can't replace the
    // state set below with its own "cancelled".
    this.#isClosed = true
    for (const [id, controller] of this.#running) {
      // Read before `abort()`, after which it would be true for each run: a run already aborted
      // here was cancelled by request.
      const status = controller.signal.aborted ? 'cancelled' : 'interrupted'
      controller.abort()
      try {
        // A run that has stored its result but not yet left the map keeps its final state. The row
        // is written directly, as `#update` is already shut.
        if (ACTIVE.includes(getTaskRow(this.#db, id)!.status)) updateTaskRow(this.#db, id, { status })
      } catch {
        // the row stays active, which the next start takes for a crash
      }
    }
  }

  #checkRateLimits(now: string): void {
    // Removed tasks count too, since the query doesn't look at the deletion mark.
    const since = (mark: string) =>
      this.#db.scalar('SELECT COUNT(*) FROM research_tasks WHERE created_at >= ?', mark) ?? 0
    // The hour is a moving window, while the day starts at midnight UTC. With 12 tasks in the last
    // hour, the next one is refused.
    const inHour = since(new Date(Date.parse(now) - HOUR_MS).toISOString())
    if (inHour >= RESEARCH_MAX_PER_HOUR || since(`${utcDayOf(now)}T00:00:00.000Z`) >= RESEARCH_MAX_PER_DAY)
      throw new CodedError('rate-limited', 'rate-limited')
  }

  #enqueue(id: string): void {
    this.#queue.push(id)
    this.#pumpSoon()
  }

  /** Not at once: the caller of `start` gets the task before anybody hears of its progress. */
  #pumpSoon(): void {
    setImmediate(() => inBackground('research', 'starting a task failed', () => this.#pump()))
  }

  #pump(): void {
    while (!this.#isClosed && this.#running.size < RESEARCH_MAX_RUNNING && this.#queue.length > 0) {
      const row = getTaskRow(this.#db, this.#queue.shift()!)
      // The task may have been cancelled or removed while it waited, so its row is read anew.
      if (row?.status === 'queued' && !row.deleted_at)
        inBackground('research', 'storing a task failed', () => this.#run(row))
    }
  }

  async #run(row: TaskRow): Promise<void> {
    const { id, question } = row
    const controller = new AbortController()
    // Registered before the first await, because `#pump` measures the limit by the size of this
    // map and `cancel` finds the controller here.
    this.#running.set(id, controller)
    try {
      const scope = scopeOf(row)
      const update = (change: TaskChange) => this.#update(id, change)
      await new ResearchRun(this.#ctx, {
        id,
        question,
        scope,
        anchor: anchorOf(this.#db, row, scope, this.#liveLines.get(id)),
        signal: controller.signal,
        update,
      }).run()
    } finally {
      // Runs even when the scope or the anchor can't be built, so a failed start doesn't hold its
      // place for good.
      this.#running.delete(id)
      this.#liveLines.delete(id)
      this.#pumpSoon()
    }
  }

  #update(id: string, change: TaskChange): void {
    if (this.#isClosed) return
    updateTaskRow(this.#db, id, change)
    this.#emit(id)
  }

  #emit(id: string): ResearchTask | null {
    const task = this.get(id)
    if (task) this.#ctx.push('research:update', task)
    return task
  }
}

function anchorOf(
  db: MemoryDb,
  { origin, origin_meeting_id: id }: TaskRow,
  scope: ResearchScope,
  liveLines: string[] = [],
): ResearchAnchor | null {
  if (!id) return null
  const meeting = getMeetingRow(db, id)
  // The meeting's own row wins over the title and date sent with the request. Live lines are used
  // only when there is no row, so an excluded meeting ends up neither indexed nor with lines, and
  // the prompts call it not searchable.
  return {
    id,
    title: (meeting?.title || scope.originMeetingTitle || '').trim(),
    date: (meeting?.date || scope.originMeetingDate)?.trim() || null,
    live: origin === 'live_chat',
    indexed: meeting?.excluded === 0,
    lines: meeting ? [] : liveLines,
  }
}
