/** The meetings, projects and other entities that an entity is connected with. */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { EntityMeeting, EntityProject, RelatedEntity } from '../../../common/memory/views.ts'
import type { ReadContext } from '../context/context.ts'
import type { Flag, RelationRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import { getEntityRow } from '../rows/entities.ts'
import { RELATION_NOT_EXCLUDED } from '../rows/evidence.ts'
import { meetingProjectIds } from '../rows/meetings.ts'
import { holdsNow } from '../rows/relations.ts'
import { entityKindOf } from './contact-list.ts'
import { projectStatus } from './projects.ts'

/**
 * The limit counts twice in `relatedEntities`: in the query of co-attendees and for the finished
 * list. As co-attendees are added first, twelve of them leave no room for a colleague.
 */
const MOST_RELATED = 12

const REASONS = {
  en: {
    project: (name: string) => `Worked together on ${name}`,
    meetings: (count: number) => (count === 1 ? 'One shared meeting' : `${count} shared meetings`),
    employer: (name: string) => `Both at ${name}`,
  },
  ja: {
    project: (name: string) => `${name}で一緒`,
    meetings: (count: number) => `共通の会議${count}件`,
    employer: (name: string) => `${name}の同僚`,
  },
}

/** Where it attended or was mentioned, newest first. */
export function entityMeetings({ db }: ReadContext, entityId: string, limit: number): EntityMeeting[] {
  // An entity can have more than one row for a meeting, one per role, and the GROUP BY folds them
  // into one. With a row as 'mentioned' and one as 'attendee', MAX(0, 1) gives 1, so having
  // attended wins. MAX also passes over a null gist when another row has one. SQLite returns the
  // flag as 0 or 1, hence the `Boolean` below.
  return db
    .all<Omit<EntityMeeting, 'attended' | 'projectIds'> & { attended: Flag }>(
      `SELECT m.id AS meetingId, m.title, m.date, MAX(e.role = 'attendee') AS attended, MAX(e.gist) AS gist
       FROM meeting_entities e JOIN meetings m ON m.id = e.meeting_id
       WHERE e.entity_id = ? AND m.excluded = 0 GROUP BY m.id ORDER BY m.date DESC LIMIT ?`,
      entityId,
      limit,
    )
    .map(row => ({
      ...row,
      attended: Boolean(row.attended),
      projectIds: meetingProjectIds(db, row.meetingId),
    }))
}

/** Those it meets most, then its colleagues. */
export function relatedEntities({ db, names, lang }: ReadContext, entityId: string): RelatedEntity[] {
  const reasons = REASONS[lang]
  const related = new Map<string, RelatedEntity>()
  // The first reason given for an id stays: a colleague who was already added as a co-attendee
  // keeps the shared project or meetings. Ids without a row and archived entities are dropped
  // without a trace.
  const add = (id: string, reason: string, sharedMeetings: number, strength: number) => {
    const row = related.has(id) ? undefined : getEntityRow(db, id)
    if (row && !row.archived)
      related.set(id, { id, name: row.name, kind: entityKindOf(row), reason, sharedMeetings, strength })
  }

  // Joins the attendance rows with themselves through the meeting, so `count` is the number of
  // meetings where both attended. The entity itself and the user are left out.
  const coAttendees = db.all<{ id: string; count: number }>(
    `SELECT other.entity_id AS id, COUNT(*) AS count
     FROM meeting_entities own JOIN meeting_entities other ON other.meeting_id = own.meeting_id
     WHERE own.entity_id = ?1 AND own.role = 'attendee' AND other.role = 'attendee' AND other.entity_id NOT IN (?1, ?2)
     GROUP BY other.entity_id ORDER BY count DESC LIMIT ${MOST_RELATED}`,
    entityId,
    SELF_ID,
  )
  for (const { id, count } of coAttendees) {
    // The project that the meetings of the two belong to most often. If they share three meetings,
    // two of project P and one of Q, P is named. Unlike `count`, this looks at mentions too.
    // Without an active project the reason falls back to the number of meetings.
    const projectId = db.scalar<string>(
      `SELECT project_id FROM meeting_projects WHERE status = 'active' AND meeting_id IN (
         SELECT meeting_id FROM meeting_entities WHERE entity_id = ?
         INTERSECT SELECT meeting_id FROM meeting_entities WHERE entity_id = ?)
       GROUP BY project_id ORDER BY COUNT(*) DESC LIMIT 1`,
      entityId,
      id,
    )
    add(id, projectId ? reasons.project(names.name(projectId)) : reasons.meetings(count), count, count)
  }

  // Two employments that point at the same employer make two colleagues. Both must hold now, so a
  // former employer connects nobody.
  const colleagues = db.all<Pick<RelationRow, 'from_id' | 'to_id'>>(
    `SELECT other.from_id, other.to_id FROM relations own JOIN relations other ON other.to_id = own.to_id
     WHERE own.from_id = ? AND own.type = 'works_at' AND ${holdsNow('own')}
     AND other.from_id != own.from_id AND other.type = 'works_at' AND ${holdsNow('other')}`,
    entityId,
  )
  // 0.5 lies below 1, the least strength that a shared meeting gives, so a colleague added here
  // ranks under anybody met.
  for (const { from_id, to_id } of colleagues) add(from_id, reasons.employer(names.name(to_id)), 0, 0.5)
  // A Map keeps the order of insertion, which is the ranking here: co-attendees by falling count,
  // then colleagues.
  return [...related.values()].slice(0, MOST_RELATED)
}

/** Those whose meetings it attended or that it is a member of, latest activity first. */
export function entityProjects(ctx: ReadContext, entityId: string): EntityProject[] {
  const { db } = ctx
  // `last` is the latest meeting of the project that this entity attended, which can be older than
  // the latest activity of the project itself.
  const attended = db.all<{ id: string; last: string }>(
    `SELECT p.project_id AS id, MAX(m.date) AS last FROM meeting_entities e
     JOIN meeting_projects p ON p.meeting_id = e.meeting_id JOIN meetings m ON m.id = e.meeting_id
     WHERE e.entity_id = ? AND e.role = 'attendee' AND p.status = 'active' AND m.excluded = 0 GROUP BY p.project_id`,
    entityId,
  )
  // Memberships that have ended count as well, since just the pending ones are left out.
  const memberships = db.all<Pick<RelationRow, 'to_id' | 'role'>>(
    `SELECT to_id, role FROM relations
     WHERE from_id = ? AND type = 'member_of' AND status != 'pending' AND to_id LIKE 'project:%' AND ${RELATION_NOT_EXCLUDED}`,
    entityId,
  )
  const lastActivity = new Map(attended.map(({ id, last }) => [id, last]))
  // The Set lists a project once when it comes from both sources. One known from a membership
  // alone has null for `lastActivityAt`, and an id without an entity row falls out through the
  // empty array.
  return [...new Set([...lastActivity.keys(), ...memberships.map(({ to_id }) => to_id)])]
    .flatMap(id => getEntityRow(db, id) ?? [])
    .filter(row => !row.archived)
    .map(({ id, name }) => ({
      id,
      name,
      role: memberships.findLast(({ to_id, role }) => to_id === id && role)?.role ?? null,
      status: projectStatus(ctx, id),
      lastActivityAt: lastActivity.get(id) ?? null,
    }))
    .sort((a, b) => newestFirst(a.lastActivityAt, b.lastActivityAt))
}
