/*
 * Lists the proposals that wait in the review queue and carries out what the user decides about
 * one. A decision first creates or merges the contacts it needs, then applies the changes to the
 * database, and only then builds the result from the rows as they stand. The order matters,
 * because the changes refer to contacts by id and so need them to exist. Listeners are told at the
 * very end, even when the last write to the contacts fails.
 */
import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type {
  DecisionRequest,
  DecisionResult,
  MemoryProposal,
  ProposalFilter,
} from '../../../common/memory/proposals.ts'
import { distinctValues } from '../../../common/values.ts'
import { CodedError } from '../../basics/requests.ts'
import { opsToHave } from '../contacts/ensure-entity.ts'
import { merge } from '../contacts/merge.ts'
import type { MemoryContext } from '../context/context.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { getEntityRow } from '../rows/entities.ts'
import { entitiesIn, getItemRow } from '../rows/items.ts'
import { getProposalRow, quotedId } from '../rows/proposals.ts'
import { itemView, relationView } from '../rows/record-views.ts'
import { getRelationRow } from '../rows/relations.ts'
import { createNamesakes, namesToCreate } from './accept-names.ts'
import { applyProposalDecisions } from './apply-decisions.ts'
import { firstEntityIdByName } from './decision.ts'
import { askWhichValueHolds } from './ended-value.ts'
import { proposalForReview } from './proposal-for-review.ts'

/** Newest first. Note suggestions share the table, but not the review queue. */
export function listProposals(
  ctx: MemoryContext,
  { status, entityId, limit }: ProposalFilter = {},
): MemoryProposal[] {
  // Without a status, COALESCE compares the column with itself, so each status passes. An entity
  // matches by its own column or by its quoted id within the changes, where the quotes keep
  // person:sam from matching person:sam-2. The limit is held between 1 and 500: 0 and NaN become
  // 1, and 900 becomes 500.
  return ctx.db
    .all<ProposalRow>(
      `SELECT * FROM proposals WHERE source <> 'note_suggestion' AND status = COALESCE(?, status)
       AND (? OR entity_id = ? OR instr(changes_json, ?)) ORDER BY created_at DESC LIMIT ?`,
      status,
      !entityId,
      entityId,
      quotedId(entityId ?? ''),
      Math.min(500, Math.max(1, Math.floor(limit ?? 50) || 1)),
    )
    .map(row => proposalForReview(ctx.readCtx(), row))
}

export async function decideProposal(ctx: MemoryContext, asked: DecisionRequest): Promise<DecisionResult> {
  const { db } = ctx
  // Ids are brought up to date before anything is written, so a chosen contact that is gone stops
  // the whole request with nothing half done.
  const request = {
    ...asked,
    decisions: asked.decisions.map(decision => ({
      ...decision,
      chosenEntityId: decision.chosenEntityId && presentId(ctx, decision.chosenEntityId),
    })),
  }
  const newcomers = namesToCreate(db, request)
  const ops = newcomers.flatMap(entity => opsToHave(db, entity))
  const others = ops.filter(({ op }) => op !== 'mergeEntities')
  if (others.length > 0) await ctx.identity.applyOps(others)
  // so that it can be taken back
  for (const op of ops) if (op.op === 'mergeEntities') await merge(ctx, { intoId: op.into, fromId: op.from })
  const namesakes = await createNamesakes(ctx, request)
  const createdEntityIds = distinctValues([
    ...newcomers.map(({ kind, name }) => firstEntityIdByName(db, name, kind)),
    ...namesakes.values(),
  ])
  // A contact just made for "someone new" takes the place of the choice, which was null for that
  // change.
  const decisions = request.decisions.map(decision => ({
    ...decision,
    chosenEntityId: namesakes.get(decision.changeId) ?? decision.chosenEntityId,
  }))
  // The names are fetched here and not earlier, so that they include the contacts created above.
  const applied = applyProposalDecisions(db, { ...request, decisions }, ctx.names())
  // Several changes may have settled the same value, and the Set asks about it once.
  for (const id of new Set(applied.settled.values())) askWhichValueHolds(ctx.readCtx(), id)
  const { names } = ctx.readCtx()
  const items = distinctValues(applied.appliedItemIds.map(id => getItemRow(db, id)))
  const relations = distinctValues(applied.appliedRelationIds.map(id => getRelationRow(db, id)))
  const result = {
    proposal: proposalForReview(ctx.readCtx(), getProposalRow(db, request.proposalId)!),
    appliedItems: items.map(row => itemView(db, row, names)),
    appliedRelations: relations.map(row => relationView(db, row, names)),
    createdEntityIds,
    undoToken: applied.undoToken,
  }
  try {
    if (applied.spoke.length > 0)
      await ctx.identity.applyOps(
        applied.spoke.map(who => ({ op: 'setPersonMeetingAttendance', ...who, attending: true })),
      )
  } finally {
    // the decisions stand, also when the contact's file couldn't be written
    ctx.emitChanged([...applied.touched, ...items.flatMap(entitiesIn)])
  }
  return result
}

/** Whom the user chose may have been merged or deleted since the question was shown. */
function presentId({ db, identity }: MemoryContext, id: string): string {
  // An id without a row may have been merged away: the store then gives the contact it went into.
  // If that finds nobody, the caller gets entity-not-found.
  const present = getEntityRow(db, id) ? id : resolveEntityId(identity.store, id)
  if (!present) throw new CodedError('contact_gone', 'entity-not-found')
  return present
}
