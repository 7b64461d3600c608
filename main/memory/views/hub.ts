/*
 * Assembles the short blocks of the memory start page. `hubBlocks` calls one helper or query per
 * block and leaves two parts of `MemoryHub` for its caller to add. The lists are capped at a
 * handful of entries, while the totals for proposals and commitments are counted separately and
 * can be larger. Changes, people and projects are further bound to the last 14, 30 and 60 days,
 * measured from the moment of the call.
 */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { nearestFirst, sortCommitments } from '../../../common/memory/commitment-order.ts'
import type { MemoryAuditEntry } from '../../../common/memory/records.ts'
import type { EntityOverview, MemoryHub } from '../../../common/memory/views.ts'
import { distinctValues } from '../../../common/values.ts'
import type { ReadContext } from '../context/context.ts'
import type { AuditRow, ProposalRow } from '../db/row-types.ts'
import { addDays, newestFirst, nowIso, today } from '../db/times.ts'
import { proposalTitle } from '../review/proposal-for-review.ts'
import { auditView } from '../rows/audit.ts'
import { getEntityRow } from '../rows/entities.ts'
import { AWAITS_REVIEW, pendingProposalCount, proposalView } from '../rows/proposals.ts'
import { openCommitmentCount, openCommitments } from '../search/items/open-commitments.ts'
import { AUDITED_ITEM, TELLS_A_CHANGE } from './audited-items.ts'
import { attendance, entityListRow } from './contact-list.ts'
import { projectList } from './projects.ts'
import { entitiesOf, reviewPageOf } from './waiting-proposals.ts'

/** The overview that the memory screens open with. */
export function hubBlocks(ctx: ReadContext): Omit<MemoryHub, 'recentResearch' | 'memoryStatus'> {
  const newest = ctx.db.all<ProposalRow>(
    `SELECT * FROM proposals WHERE ${AWAITS_REVIEW} ORDER BY created_at DESC LIMIT 5`,
  )
  return {
    awaitingConfirmation: {
      total: pendingProposalCount(ctx.db),
      top: newest.map(row => ({
        ...proposalView(row),
        title: proposalTitle(ctx.db, row),
        entityId: reviewPageOf(ctx.db, entitiesOf(row)),
      })),
    },
    commitments: hubCommitments(ctx),
    recentProjectChanges: hubProjectChanges(ctx),
    recentPeople: hubRecentPeople(ctx),
    activeProjects: projectList(ctx, { activeSince: addDays(nowIso(), -60), limit: 6 }),
  }
}

/**
 * Picks at most five. If the nearest are A, B, C, D, E, F and just E is overdue, `first` becomes
 * A, B, E, C, D, F. The first three shown are then A, B and E, followed by C and D, and F is left
 * out. If A is the overdue one, the Set removes its repetition and the order by nearness stands.
 */
function hubCommitments(ctx: ReadContext): MemoryHub['commitments'] {
  const open = openCommitments(ctx).filter(item => item.commitmentState !== 'likely_done')
  const nearest = nearestFirst(open, today())
  const late = nearest.filter(item => item.commitmentState === 'overdue').slice(0, 1)
  // the page has room for the first three, one of which stays for what is late
  const first = [...new Set([...nearest.slice(0, 2), ...late, ...nearest])]
  // The two groups are sorted apart, because one sort over all five could move the late one out of
  // the first three.
  const top = [...sortCommitments(first.slice(0, 3)), ...sortCommitments(first.slice(3, 5))]
  return {
    total: openCommitmentCount(ctx.db),
    top: top.map(item => ({
      ...item,
      pageId: reviewPageOf(ctx.db, distinctValues([item.contextProjectId, item.subjectId])),
    })),
  }
}

/**
 * INDEXED BY makes SQLite use the index `audit_at` and fail if it doesn't exist. An unlinked
 * project is taken without a look at the links, since that very link is no longer active. Other
 * link changes count when one of their meetings, the target or one listed in `after_json`, is in
 * an active project.
 */
function hubProjectChanges(ctx: ReadContext): MemoryAuditEntry[] {
  return ctx.db
    .all<AuditRow>(
      `SELECT * FROM audit INDEXED BY audit_at WHERE at >= ? AND actor != 'migration' AND ${TELLS_A_CHANGE} AND (
         (target_type = 'meeting_link' AND (op = 'unlink_project' OR EXISTS (
           SELECT 1 FROM meeting_projects WHERE status = 'active' AND meeting_id IN (
             SELECT audit.target_id UNION ALL SELECT value FROM json_each(audit.after_json, '$.meetingIds')))))
         OR (target_type = 'item' AND EXISTS (
           SELECT 1 FROM (${AUDITED_ITEM}) WHERE context_project_id IS NOT NULL OR subject_id LIKE 'project:%')))
       ORDER BY at DESC LIMIT 5`,
      addDays(nowIso(), -14),
    )
    .map(row => auditView(ctx.db, row))
}

function hubRecentPeople(ctx: ReadContext): EntityOverview[] {
  const since = addDays(nowIso(), -30)
  // The cut to eight comes after the tests on the entity row, so organisations, tools and archived
  // people take no places. The list rows, which cost several queries each, are built for those
  // eight at most.
  return [...attendance(ctx.db).values()]
    .filter(({ entity_id, last }) => entity_id !== SELF_ID && last >= since)
    .sort((a, b) => newestFirst(a.last, b.last))
    .flatMap(({ entity_id }) => getEntityRow(ctx.db, entity_id) ?? [])
    .filter(row => row.kind === 'person' && !row.archived)
    .slice(0, 8)
    .map(row => entityListRow(ctx, row))
}
