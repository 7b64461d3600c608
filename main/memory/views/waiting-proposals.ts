import type { MemoryProposal } from '../../../common/memory/proposals.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { getProposalRow, proposalView } from '../rows/proposals.ts'

const MOST_SHOWN = 10

export function pendingProposalCountOf(db: MemoryDb, entityId: string): number {
  return pendingByEntity(db).get(entityId)?.length ?? 0
}

/** The newest proposals that are about the entity or mention it. */
export function pendingProposalsOf(db: MemoryDb, entityId: string): MemoryProposal[] {
  return (pendingByEntity(db).get(entityId) ?? [])
    .slice(0, MOST_SHOWN)
    .map(id => proposalView(getProposalRow(db, id)!))
}

/** One pass over the proposals serves a list of thousands of contacts. */
function pendingByEntity(db: MemoryDb): Map<string, string[]> {
  return db.memo('pending-proposals-by-entity', () => {
    const byEntity = new Map<string, string[]>()
    const rows = db.all<Pick<ProposalRow, 'id' | 'entity_id' | 'changes_json'>>(
      `SELECT id, entity_id, changes_json FROM proposals WHERE status = 'pending' ORDER BY created_at DESC`,
    )
    for (const row of rows) {
      const mentioned = row.changes_json.match(/"(?:person|org|project|tool):[^"]*"/g) ?? []
      for (const entityId of new Set([
        row.entity_id ?? '',
        ...mentioned.map(quoted => quoted.slice(1, -1)),
      ])) {
        const ids = byEntity.get(entityId) ?? []
        ids.push(row.id)
        byEntity.set(entityId, ids)
      }
    }
    return byEntity
  })
}
