/*
 * Builds the page of a project as one `ProjectDetail`. The items, meetings and attendees are
 * loaded once, and most blocks are then filtered from that one list of items, so an item can show
 * up in several of them: a commitment with a due date is also a deadline. The limit in
 * `projectItems` therefore bounds these blocks together. `projectPerson` adds the role, the
 * employer and whether somebody is still active.
 */
import { DAY_MS } from '../../../common/clock.ts'
import { sortCommitments } from '../../../common/memory/commitment-order.ts'
import { holdsToday } from '../../../common/memory/validity.ts'
import type { ProjectDetail, ProjectPerson } from '../../../common/memory/views.ts'
import type { ReadContext } from '../context/context.ts'
import type { AuditRow, RelationRow } from '../db/row-types.ts'
import { addDays, nowIso } from '../db/times.ts'
import { auditView } from '../rows/audit.ts'
import { getEntityRow, rowAliases } from '../rows/entities.ts'
import { quotedId } from '../rows/proposals.ts'
import { itemView } from '../rows/record-views.ts'
import { currentEmployment } from '../rows/relations.ts'
import { AUDITED_ITEM, PROPOSALS_ABOUT, TELLS_A_CHANGE } from './audited-items.ts'
import { projectAttendees, projectItems, projectMeetings, projectOrgIds } from './projects.ts'
import { pendingProposalsOf } from './waiting-proposals.ts'

/** Somebody who isn't a stated member drops out after missing the project's meetings for this long. */
const ACTIVE_DAYS = 120

/**
 * Null also for an id that exists but belongs to another kind of entity.
 */
export function buildProjectDetail(ctx: ReadContext, id: string): ProjectDetail | null {
  const { db, names } = ctx
  const row = getEntityRow(db, id)
  if (row?.kind !== 'project') return null
  const items = projectItems(db, id).map(item => itemView(db, item, names))
  const meetings = projectMeetings(db, id)
  const attendees = projectAttendees(db, id)
  // `AUDITED_ITEM` refers to the columns of `audit` by the name of the table, so the table must
  // not get an alias here. The id settles rows of the same moment, so that the cut at 20 is
  // stable.
  const changes = db.all<AuditRow>(
    `SELECT * FROM audit WHERE at >= ?3 AND ${TELLS_A_CHANGE} AND (
       (op = 'merge_entities' AND target_id = ?1)
       OR (target_type = 'proposal' AND ${PROPOSALS_ABOUT})
       OR (target_type = 'item' AND EXISTS (
         SELECT 1 FROM (${AUDITED_ITEM}) WHERE context_project_id = ?1 OR subject_id = ?1))
       OR (target_type = 'meeting_link' AND target_id IN (SELECT meeting_id FROM meeting_projects WHERE project_id = ?1)))
     ORDER BY at DESC, id DESC LIMIT 20`,
    id,
    quotedId(id),
    addDays(nowIso(), -60),
  )
  // `status` takes the first match, which is the newest because `projectItems` puts items other
  // than dated commitments in order of observation. The pattern for prices is tied to the start of
  // the predicate: "budget_total" matches and "total_budget" doesn't. Without any meeting, the
  // date for `projectPerson` falls back to the attendee's own, a gap of zero.
  return {
    id,
    name: row.name,
    aliases: rowAliases(row),
    summary: db.scalar<string>('SELECT text FROM entity_summaries WHERE entity_id = ?', id) ?? null,
    status: items.find(item => item.kind === 'status' && holdsToday(item)) ?? null,
    objectives: items.filter(({ kind, predicate }) => kind === 'goal' || predicate === 'objective'),
    people: attendees
      .filter(attendee => getEntityRow(db, attendee.id)?.kind === 'person')
      .map(attendee => projectPerson(ctx, id, attendee, meetings[0]?.date ?? attendee.last)),
    orgs: projectOrgIds(db, id, attendees).map(entityId => ({
      entityId,
      name: names.name(entityId),
      role: null,
    })),
    decisions: items.filter(({ kind }) => kind === 'decision'),
    openQuestions: items.filter(({ kind }) => kind === 'open_question' || kind === 'objection'),
    commitments: sortCommitments(items.filter(({ kind }) => kind === 'commitment')),
    deadlines: items.filter(
      ({ kind, predicate, dueDate }) =>
        predicate.startsWith('deadline') || (kind === 'commitment' && dueDate),
    ),
    prices: items.filter(
      ({ kind, predicate }) => kind === 'price' || /^(?:price|fee|budget)/.test(predicate),
    ),
    recentChanges: changes.map(change => auditView(ctx.db, change)),
    meetings: meetings.map(({ id: meetingId, title, date }) => ({
      meetingId,
      title,
      date,
      attended: true,
      gist: null,
      projectIds: [id],
    })),
    pendingProposals: pendingProposalsOf(ctx, id),
  }
}

function projectPerson(
  { db, names }: ReadContext,
  projectId: string,
  { id, last }: { id: string; last: string },
  lastProjectMeeting: string,
): ProjectPerson {
  // Read whatever its status, because an ended membership matters too: it makes the person
  // inactive below.
  const membership = db.get<RelationRow>(
    `SELECT * FROM relations WHERE from_id = ? AND to_id = ? AND type = 'member_of'`,
    id,
    projectId,
  )
  const employer = currentEmployment(db, id)
  // A membership decides alone, however recently the person attended. Otherwise the gap is
  // measured to the latest meeting of the project, not to today, so a project at rest keeps its
  // people. With the latest on 1 June 2024, somebody last seen on 1 March (92 days) is active and
  // somebody last seen on 1 January (152 days) isn't. A gap of exactly 120 days is inactive.
  return {
    entityId: id,
    name: names.name(id),
    role: membership?.role ?? null,
    orgName: employer ? names.name(employer.to_id) : null,
    active: membership
      ? membership.status === 'active'
      : Date.parse(lastProjectMeeting) - Date.parse(last) < ACTIVE_DAYS * DAY_MS,
  }
}
