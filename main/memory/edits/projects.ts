/*
 * Creates projects from the user's input and records whether a meeting belongs to a project. Both
 * paths find the project entity first, then write links and an audit entry in one transaction, and
 * emit the project id once that has returned. Neither audit entry carries an undo record, and no
 * undo token is returned.
 */
import type { MeetingProjectChange, NewProject } from '../../../common/memory/edits.ts'
import type { ProjectOverview } from '../../../common/memory/views.ts'
import { ensureEntityByName } from '../contacts/ensure-entity.ts'
import type { MemoryContext } from '../context/context.ts'
import { nowIso } from '../db/times.ts'
import { decideProjectLink, fileUnderProject } from '../review/file-under-project.ts'
import { insertAudit } from '../rows/audit.ts'
import { getEntityRow } from '../rows/entities.ts'
import { insertItem } from '../rows/items.ts'
import { quotedId } from '../rows/proposals.ts'
import { insertRelation } from '../rows/relations.ts'
import { editWaitingChanges } from '../rows/waiting-changes.ts'
import { projectSummary } from '../views/projects.ts'
import { USER_STATED } from './stated.ts'

/** A project of that name that exists already gains the members, organisations and objective. */
export async function createProject(ctx: MemoryContext, request: NewProject): Promise<ProjectOverview> {
  const { db } = ctx
  const name = request.name.trim()
  if (!name) throw new Error('name-required')
  // Awaited before the transaction, whose callback is synchronous. Whether the entity was found or
  // made, the steps below work on its row in the same way.
  const project = getEntityRow(db, await ensureEntityByName(ctx, name, 'project', request.aliases))!

  const stated = { ...USER_STATED, status: 'active', confidence: 0.99, createdBy: 'user' } as const
  const objective = request.objective?.trim()
  db.tx(() => {
    fileUnderProject(db, project.id)
    // The direction of member_of differs between the two loops: a person is a member of the
    // project, whereas the project is a member of the organisation. Missing lists count as empty.
    for (const fromId of request.memberIds ?? [])
      insertRelation(db, { ...stated, fromId, toId: project.id, type: 'member_of' })
    for (const toId of request.orgIds ?? [])
      insertRelation(db, { ...stated, fromId: project.id, toId, type: 'member_of' })
    // A missing or blank objective is falsy after trimming, so no goal item is written for it.
    if (objective)
      insertItem(db, {
        ...stated,
        kind: 'goal',
        epistemic: 'fact',
        subjectId: project.id,
        predicate: 'objective',
        statement: objective,
        contextProjectId: project.id,
        observedAt: nowIso(),
      })
    insertAudit(db, {
      op: 'create_project',
      targetType: 'entity',
      targetId: project.id,
      summary: name,
    })
  })
  ctx.emitChanged([], [project.id])
  return projectSummary(ctx.readCtx(), project)
}

export function setMeetingProject(ctx: MemoryContext, change: MeetingProjectChange): boolean {
  const { db } = ctx
  const { meetingId, projectId, linked } = change
  const project = getEntityRow(db, projectId)
  if (!project) throw new Error('project-not-found')
  db.tx(() => {
    // Unlinking records the link as rejected instead of removing it, so the user's answer is kept.
    decideProjectLink(db, meetingId, projectId, linked ? 'active' : 'rejected')
    // the user has answered it
    editWaitingChanges(db, quotedId(meetingId), change =>
      change.action === 'link_meeting_project' &&
      change.meetingId === meetingId &&
      change.projectId === projectId
        ? []
        : change,
    )
    insertAudit(db, {
      op: linked ? 'link_project' : 'unlink_project',
      targetType: 'meeting_link',
      targetId: meetingId,
      after: change,
      summary: `${linked ? 'Linked' : 'Unlinked'} ${project.name}`,
    })
  })
  ctx.emitChanged([], [projectId])
  return true
}
