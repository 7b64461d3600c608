/*
 * Gathers what the page of one entity shows into a single `EntityDetail`. `entityPage` reads the
 * entity first and stops if there is none, then fills the blocks with queries of their own, with
 * most lists capped. The relations are read once and serve both their own list and the employment
 * history derived from it. The undo list comes from audit rows joined with their undo tokens, and
 * its relation entries are worded anew from the relation. The helpers for relations and notes are
 * exported for use outside the page.
 */
import { nearestFirst, sortCommitments } from '../../../common/memory/commitment-order.ts'
import type { MemoryAuditEntry, MemoryRelation } from '../../../common/memory/records.ts'
import { holdsToday } from '../../../common/memory/validity.ts'
import type { DuplicatePair, EmploymentEntry, EntityDetail } from '../../../common/memory/views.ts'
import { parseJson } from '../../../common/values.ts'
import type { ReadContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { AuditRow, ItemRow, NoteRow, RelationRow } from '../db/row-types.ts'
import { newestFirst, nowIso, today } from '../db/times.ts'
import { ProposalTexts } from '../review/proposal-texts.ts'
import { auditView } from '../rows/audit.ts'
import { getEntityRow, rowAliases } from '../rows/entities.ts'
import type { NameResolver } from '../rows/names.ts'
import { entityNoteView } from '../rows/notes.ts'
import { quotedId } from '../rows/proposals.ts'
import { itemView, relationView } from '../rows/record-views.ts'
import { getRelationRow } from '../rows/relations.ts'
import { NEAREST_FIRST } from '../search/items/open-commitments.ts'
import { isSummaryQueued } from '../summaries/entity-summary.ts'
import { AUDITED_ITEM, PROPOSALS_ABOUT } from './audited-items.ts'
import { entityMeetings, entityProjects, relatedEntities } from './connections.ts'
import { entityKindOf } from './contact-list.ts'
import { INVOLVING } from './item-lists.ts'
import { pendingProposalsOf } from './waiting-proposals.ts'

/** The page of a person or an organisation. */
export function entityPage(
  ctx: ReadContext,
  id: string,
  duplicateCandidates: DuplicatePair[],
): EntityDetail | null {
  const { db, names } = ctx
  // Only a missing row gives null. An archived entity still gets its page, with `archived` set.
  const row = getEntityRow(db, id)
  if (!row) return null
  const summary = db.get<{ text: string; updated_at: string }>(
    'SELECT * FROM entity_summaries WHERE entity_id = ?',
    id,
  )
  const relations = relationsOf(db, id).map(relation => relationView(db, relation, names))
  // The entity id is bound first, so a selection must use it as its first parameter, and `values`
  // follow. The selection becomes part of the SQL as it stands, so it has to be text from the
  // code, with variable data passed in `values`.
  const items = (selection: string, ...values: string[]) =>
    db
      .all<ItemRow>(`SELECT * FROM items WHERE ${selection}`, id, ...values)
      .map(item => itemView(db, item, names))
  // Picked in two steps. The query takes at most 200, active before completed, which limits how
  // many views are built. Below, `nearestFirst` chooses the 30 to keep and `sortCommitments` then
  // arranges them. Sorting before that cut would change which commitments are shown, not just
  // their order.
  const commitments = items(
    `${INVOLVING} AND +kind = 'commitment' AND status IN ('active', 'completed')
     ORDER BY status = 'active' DESC, ${NEAREST_FIRST} LIMIT 200`,
    today(),
  )
  // Commitments have a block of their own and are therefore left out of `items`. That block also
  // takes those where the entity is the owner or the counterparty, whereas `items` and `history`
  // go by the subject alone.
  return {
    id,
    kind: entityKindOf(row),
    name: row.name,
    aliases: rowAliases(row),
    archived: Boolean(row.archived),
    summary: summary?.text ?? null,
    summaryUpdatedAt: summary?.updated_at ?? null,
    isSummaryQueued: isSummaryQueued(db, id),
    relations,
    employment: employmentOf(id, relations),
    projects: entityProjects(ctx, id),
    commitments: sortCommitments(nearestFirst(commitments, today()).slice(0, 30)),
    items: items(
      `subject_id = ? AND status = 'active' AND kind != 'commitment' ORDER BY sticky DESC, observed_at DESC LIMIT 200`,
    ),
    history: items(
      `subject_id = ? AND status IN ('superseded', 'retracted') ORDER BY updated_at DESC LIMIT 50`,
    ),
    changes: undoableChanges(ctx, id),
    notes: notesOf(db, id).map(note => entityNoteView(db, note)),
    meetings: entityMeetings(ctx, id, 60),
    related: relatedEntities(ctx, id),
    pendingProposals: pendingProposalsOf(ctx, id),
    duplicateCandidates,
  }
}

/** What the user did to an entity and what is known about it, and can still take back. */
function undoableChanges(ctx: ReadContext, entityId: string): MemoryAuditEntry[] {
  // The join drops changes that have no undo token, and the expiry test drops those whose time has
  // run out. What a change is about is looked up by the type of its target. A relation that was
  // deleted has no row any more, so the ids at its two ends are also read from `before_json`, the
  // state before the change.
  return ctx.db
    .all<AuditRow>(
      `SELECT audit.* FROM undo JOIN audit ON audit.undo_token = undo.token
       WHERE expires_at >= ?3 AND actor = 'user' AND (
         (target_type IN ('entity', 'meeting_link') AND target_id = ?1)
         OR (target_type = 'proposal' AND ${PROPOSALS_ABOUT})
         OR (target_type = 'item' AND EXISTS (SELECT 1 FROM (${AUDITED_ITEM}) WHERE subject_id = ?1))
         OR (target_type = 'note' AND target_id IN (SELECT id FROM notes WHERE entity_id = ?1))
         OR (target_type = 'relation' AND (
           target_id IN (SELECT id FROM relations WHERE ?1 IN (from_id, to_id))
           OR ?1 IN (before_json ->> '$.from_id', before_json ->> '$.to_id'))))
       ORDER BY at DESC LIMIT 50`,
      entityId,
      quotedId(entityId),
      nowIso(),
    )
    .map(row => {
      const view = auditView(ctx.db, row)
      if (row.target_type !== 'relation') return view
      // The live row comes first, so the text shows the present state. If it is gone, the query
      // can have found this change only through the ids in `before_json`, so that can't be null
      // here.
      const relation = getRelationRow(ctx.db, row.target_id) ?? (parseJson(row.before_json!) as RelationRow)
      return { ...view, summary: relationText(ctx.names, relation) }
    })
}

/**
 * Worded by the function that also words proposals for a new relation, with the current names of
 * both ends and in the language of the resolver.
 */
export function relationText(names: NameResolver, row: RelationRow): string {
  const [from, to] = [names.name(row.from_id), names.name(row.to_id)]
  return ProposalTexts.createRelation(from, row.type, row.label, to, names.lang)
}

/**
 * Reads both directions and keeps ended relations, which the employment history needs. Active ones
 * come first, then those that started last. Where `valid_from` is null, the day the row was
 * created stands in for the start.
 */
export function relationsOf(db: MemoryDb, entityId: string): RelationRow[] {
  return db.all<RelationRow>(
    `SELECT * FROM relations WHERE (from_id = ?1 OR to_id = ?1) AND status != 'pending'
     ORDER BY status = 'active' DESC, COALESCE(valid_from, created_at) DESC`,
    entityId,
  )
}

/**
 * Notes made at the same moment are settled by `rid`, the higher one first, so that their order
 * doesn't change between two reads.
 */
export function notesOf(db: MemoryDb, entityId: string): NoteRow[] {
  return db.all<NoteRow>(
    'SELECT * FROM notes WHERE entity_id = ? AND deleted_at IS NULL ORDER BY created_at DESC, rid DESC',
    entityId,
  )
}

/**
 * The relations of an organisation include `works_at` from its staff. Testing `fromId` keeps those
 * out, as they are the employment of somebody else.
 */
function employmentOf(personId: string, relations: MemoryRelation[]): EmploymentEntry[] {
  // An employment is current when its relation is active and today lies within its dates: an
  // active one whose `validTo` has passed counts as former. In the sort, a current `a` and a
  // former `b` give 0 - 1 = -1, so the current one goes first. Equals are ordered by start, newest
  // first.
  return relations
    .filter(({ type, fromId }) => type === 'works_at' && fromId === personId)
    .map(({ id, toId, toName, role, validFrom, validTo, status, origin }) => ({
      relationId: id,
      orgId: toId,
      orgName: toName,
      role,
      validFrom,
      validTo,
      current: status === 'active' && holdsToday({ validFrom, validTo }),
      origin,
    }))
    .sort((a, b) => Number(b.current) - Number(a.current) || newestFirst(a.validFrom, b.validFrom))
}
