/** A project has no member list of its own: what belongs to it follows from its meetings, items and relations. */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { wordIn } from '../../../common/memory/predicates.ts'
import type { MeetingProjectLink, ProjectOverview } from '../../../common/memory/views.ts'
import type { ReadContext } from '../context/context.ts'
import { idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow, Flag, ItemRow, MeetingRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import { SPOKEN_OF } from '../review/file-under-project.ts'
import { entityNames, listEntityRows } from '../rows/entities.ts'
import { currentEmployments, holdsNow } from '../rows/relations.ts'
import { containsName } from '../rules/name-in-text.ts'
import { pendingProposalCountOf } from './waiting-proposals.ts'

/** A deleted meeting keeps its links, in case it is restored. */
const LINKED_MEETINGS = `SELECT meeting_id FROM meeting_projects
  WHERE project_id = ?1 AND status = 'active' AND meeting_id IN (SELECT id FROM meetings)`

/** ?2: `meetingsAbout` it, whose items belong to it when they have no project of their own. */
const PROJECT_ITEMS = `FROM items WHERE rid IN (
    SELECT rid FROM items WHERE context_project_id = ?1
    UNION SELECT rid FROM items WHERE subject_id = ?1
    UNION SELECT rid FROM items WHERE +context_project_id IS NULL AND source_meeting_id IN (SELECT value FROM json_each(?2))
  ) AND status = 'active'`
/**
 * The first term is 1 for a commitment with a due date and 0 for anything else, so those lead. The
 * rest follow from the newest observation to the oldest, which the search for the current status
 * in `buildProjectDetail` relies on.
 */
const IN_ORDER = `kind = 'commitment' AND due_date IS NOT NULL DESC, observed_at DESC`

/** As many of each kind, so that hundreds of promises leave room for the decisions and prices. */
export function projectItems(db: MemoryDb, projectId: string): ItemRow[] {
  // Items are numbered within their kind and taken by that number: the first of each kind, then
  // the second, and so on. Of 300 commitments, 10 decisions and 5 prices, the 200 taken hold all
  // 15 of the latter and 185 commitments. The outer ORDER BY is needed because the inner one
  // leaves the kinds interleaved.
  return db.all<ItemRow>(
    `SELECT * FROM (
       SELECT * ${PROJECT_ITEMS} ORDER BY ROW_NUMBER() OVER (PARTITION BY kind ORDER BY ${IN_ORDER}) LIMIT 200
     ) ORDER BY ${IN_ORDER}`,
    projectId,
    idList(meetingsAbout(db, projectId)),
  )
}

/** Those of no other project that the user put into it, or whose title names it. Others may have spoken of it for a minute. */
function meetingsAbout(db: MemoryDb, projectId: string): string[] {
  // A name of one or two characters would turn up inside many unrelated titles, so it isn't
  // searched for.
  const names = entityNames(db, projectId)
    .map(normalizeNameKey)
    .filter(name => name.length >= 3)
  // With a second active project it would be unclear whose items these are, so such meetings are
  // left out. The score `SPOKEN_OF` marks a link that doesn't count as chosen even if it comes
  // from the user; its meeting then needs a title that names the project.
  return db
    .all<{ id: string; title: string; isChosen: Flag }>(
      `SELECT m.id, m.title, link.origin = 'user' AND link.score <> ${SPOKEN_OF} AS isChosen
       FROM meeting_projects link JOIN meetings m ON m.id = link.meeting_id
       WHERE project_id = ?1 AND status = 'active' AND NOT EXISTS (
         SELECT 1 FROM meeting_projects WHERE meeting_id = link.meeting_id AND project_id != ?1 AND status = 'active')`,
      projectId,
    )
    .filter(
      ({ title, isChosen }) => isChosen || names.some(name => containsName(normalizeNameKey(title), name)),
    )
    .map(({ id }) => id)
}

/** Newest first. */
export function projectMeetings(
  db: MemoryDb,
  projectId: string,
): Array<Pick<MeetingRow, 'id' | 'title' | 'date'>> {
  return db.all(
    `SELECT id, title, date FROM meetings WHERE id IN (${LINKED_MEETINGS}) ORDER BY date DESC`,
    projectId,
  )
}

/** Without the user, last seen first. */
export function projectAttendees(db: MemoryDb, projectId: string): Array<{ id: string; last: string }> {
  // One row per entity of whatever kind, so a caller that wants people has to filter, as
  // `buildProjectDetail` does. `LINKED_MEETINGS` takes the project as ?1, which is why the user is
  // ?2.
  return db.all(
    `SELECT e.entity_id AS id, MAX(m.date) AS last FROM meeting_entities e JOIN meetings m ON m.id = e.meeting_id
     WHERE e.meeting_id IN (${LINKED_MEETINGS}) AND e.role = 'attendee' AND e.entity_id != ?2
     GROUP BY e.entity_id ORDER BY last DESC`,
    projectId,
    SELF_ID,
  )
}

/**
 * NULLIF makes an empty `object_text` null, so that COALESCE goes on to the statement: '' and 'On
 * hold' give 'On hold'. Among statuses that hold now, a sticky one wins over a newer one.
 */
export function projectStatus({ db, lang }: ReadContext, projectId: string): string | null {
  const status = db.scalar<string>(
    `SELECT COALESCE(NULLIF(object_text, ''), statement) FROM items
     WHERE (subject_id = ?1 OR context_project_id = ?1) AND +kind = 'status' AND ${holdsNow('items')}
     ORDER BY sticky DESC, observed_at DESC LIMIT 1`,
    projectId,
  )
  return status ? wordIn(lang, status) : null
}

/** Its attendees' employers, then the organisations that it has a relation with. */
export function projectOrgIds(db: MemoryDb, projectId: string, attendees: Array<{ id: string }>): string[] {
  // The project can stand at either end of a relation, and IIF picks the other end.
  const related = db.column(
    `SELECT IIF(from_id = ?1, to_id, from_id) FROM relations WHERE (from_id = ?1 OR to_id = ?1) AND status = 'active'`,
    projectId,
  )
  // Loaded for everybody in one go, which spares a query per attendee.
  const employmentOf = currentEmployments(db)
  const employers = attendees.flatMap(({ id }) => employmentOf.get(id)?.to_id ?? [])
  // The Set keeps the first place of an id, so an employer that also has a relation with the
  // project stays among the employers. The prefix test is for the related ids, as relations also
  // lead to people.
  return [...new Set([...employers, ...related.filter(id => id.startsWith('org:'))])]
}

export function projectSummary(ctx: ReadContext, { id, name }: EntityRow): ProjectOverview {
  const { db, names } = ctx
  const attendees = projectAttendees(db, id)
  const orgIds = projectOrgIds(db, id, attendees)
  // Counts over the same selection as `projectItems` but without its limit of 200, so the numbers
  // can exceed what the project page lists.
  const kinds = db.column(`SELECT kind ${PROJECT_ITEMS}`, id, idList(meetingsAbout(db, id)))
  // `names.name` is passed to `map` without its object, so it has to work without `this`.
  return {
    id,
    name,
    status: projectStatus(ctx, id),
    orgIds,
    orgNames: orgIds.map(names.name),
    peopleCount: attendees.length,
    meetingCount: db.column(LINKED_MEETINGS, id).length,
    lastActivityAt: lastActivityOf(db, id),
    openQuestions: kinds.filter(kind => kind === 'open_question' || kind === 'objection').length,
    openCommitments: kinds.filter(kind => kind === 'commitment').length,
    pendingProposals: pendingProposalCountOf(db, id),
  }
}

/** Latest activity first, then by name. */
export function projectList(
  ctx: ReadContext,
  { activeSince = '', limit = Infinity } = {},
): ProjectOverview[] {
  // The date of the last activity takes one small query, so it decides which projects stay before
  // `projectSummary` does the heavy part. Dates are compared as strings. A project without
  // meetings has '', which passes the default `activeSince` of '' but no actual date.
  return listEntityRows(ctx.db, { kind: 'project' })
    .map(row => ({ row, last: lastActivityOf(ctx.db, row.id) ?? '' }))
    .filter(({ last }) => last >= activeSince)
    .sort((a, b) => newestFirst(a.last, b.last) || a.row.name.localeCompare(b.row.name))
    .slice(0, limit)
    .map(({ row }) => projectSummary(ctx, row))
}

/**
 * Pending links are included after the active ones, and callers must look at `status` to tell them
 * apart. Archived projects are left out although their links still exist.
 */
export function meetingProjects(db: MemoryDb, meetingId: string): MeetingProjectLink[] {
  return db.all<MeetingProjectLink>(
    `SELECT p.project_id AS projectId, e.name, p.status, p.score, p.origin
     FROM meeting_projects p JOIN entity_index e ON e.id = p.project_id
     WHERE p.meeting_id = ? AND p.status IN ('active', 'pending') AND e.archived = 0
     ORDER BY p.status = 'active' DESC, p.score DESC, e.name`,
    meetingId,
  )
}

/**
 * Activity means meetings alone: a new item or relation doesn't move the date. MAX over no rows
 * gives null, so a project without meetings has no last activity.
 */
function lastActivityOf(db: MemoryDb, projectId: string): string | null {
  return (
    db.scalar<string | null>(`SELECT MAX(date) FROM meetings WHERE id IN (${LINKED_MEETINGS})`, projectId) ??
    null
  )
}
