import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryProposal } from '../../../common/memory/proposals.ts'
import type { ReadContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { proposalForReview } from '../review/proposal-for-review.ts'
import { getEntityRow } from '../rows/entities.ts'
import { AWAITS_REVIEW, getProposalRow } from '../rows/proposals.ts'

const MOST_SHOWN = 10

export function pendingProposalCountOf(db: MemoryDb, entityId: string): number {
  return pendingByEntity(db).get(entityId)?.length ?? 0
}

/** The newest proposals that are about the entity or mention it. */
export function pendingProposalsOf(ctx: ReadContext, entityId: string): MemoryProposal[] {
  return (pendingByEntity(ctx.db).get(entityId) ?? [])
    .slice(0, MOST_SHOWN)
    .map(id => proposalForReview(ctx, getProposalRow(ctx.db, id)!))
}

/** The entity that a proposal is about, then those that its changes mention, and last who said it. */
export function entitiesOf(row: Pick<ProposalRow, 'entity_id' | 'changes_json'>): string[] {
  const idsIn = (pattern: RegExp) => row.changes_json.match(pattern)?.map(quoted => quoted.slice(1, -1)) ?? []
  return [
    ...(row.entity_id ? [row.entity_id] : []),
    ...idsIn(/(?<!"speakerEntityId":)"(?:person|org|project|tool):[^"]*"/g),
    ...idsIn(/(?<="speakerEntityId":)"(?:person|org|project|tool):[^"]*"/g),
  ]
}

/** Proposals are reviewed on an entity's page. One that names nobody else who has a page waits on the user's own. */
export function reviewPageOf(db: MemoryDb, entityIds: string[]): string {
  const hasPage = (id: string) => {
    const row = getEntityRow(db, id)
    return row !== undefined && !row.archived
  }
  return entityIds.find(id => id !== SELF_ID && hasPage(id)) ?? SELF_ID
}

/** One pass over the proposals serves a list of thousands of contacts. */
function pendingByEntity(db: MemoryDb): Map<string, string[]> {
  return db.memo('pending-proposals-by-entity', () => {
    const byEntity = new Map<string, string[]>()
    const rows = db.all<Pick<ProposalRow, 'id' | 'entity_id' | 'changes_json'>>(
      `SELECT id, entity_id, changes_json FROM proposals WHERE ${AWAITS_REVIEW} ORDER BY created_at DESC`,
    )
    for (const row of rows) {
      const entityIds = entitiesOf(row)
      for (const entityId of new Set([...entityIds, reviewPageOf(db, entityIds)])) {
        const ids = byEntity.get(entityId) ?? []
        ids.push(row.id)
        byEntity.set(entityId, ids)
      }
    }
    return byEntity
  })
}
