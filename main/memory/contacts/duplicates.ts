import { mergeCandidateFinder } from '../../../common/identity/merge-candidates.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { DuplicatePair } from '../../../common/memory/views.ts'
import type { MemoryContext } from '../context/context.ts'
import type { EntityRow } from '../db/row-types.ts'
import { findEntitiesByName, getEntityRow, listEntityRows } from '../rows/entities.ts'
import { roleDisambiguator } from '../search/names/role-line.ts'

const REASONS = {
  sameName: { en: 'Same name', ja: '同じ名前' },
  nickname: { en: 'Nickname match', ja: 'ニックネームが一致' },
  'name-prefix': { en: 'Name prefix match', ja: '名前の一部が一致' },
  sameOrganization: { en: 'Same organization', ja: '同じ組織' },
}
const MOST_PAIRS = 50

/** People and organisations that are probably in the memory twice; with an id, only the pairs of that entity. */
export function duplicates(ctx: MemoryContext, entityId?: string): DuplicatePair[] {
  const { db } = ctx
  const { store } = ctx.identity
  const similarTo = mergeCandidateFinder(store)
  const pairs = new Map<string, Omit<DuplicatePair, 'otherRole'>>()
  const isDistinct = (id: string, otherId: string) => entityById(store, id)?.notSameAs?.includes(otherId)

  const offer = (
    row: EntityRow,
    other: EntityRow | undefined,
    confidence: number,
    reasons: Array<keyof typeof REASONS>,
  ) => {
    if (!other || other.id === row.id || other.archived) return
    const key = [row.id, other.id].sort().join('|')
    if (pairs.has(key) || isDistinct(row.id, other.id) || isDistinct(other.id, row.id)) return
    pairs.set(key, {
      entityId: row.id,
      otherId: other.id,
      otherName: other.name,
      confidence,
      reasons: reasons.map(reason => REASONS[reason][ctx.lang()]),
    })
  }

  for (const row of entityId ? [getEntityRow(db, entityId)] : listEntityRows(db)) {
    if (!row || row.archived || row.id === SELF_ID || (row.kind !== 'person' && row.kind !== 'org')) continue
    for (const other of findEntitiesByName(db, row.name, row.kind)) offer(row, other, 0.9, ['sameName'])
    for (const { intoId, confidence, reason, organizationContext } of similarTo(row.name, row.kind, {
      excludeEntityId: row.id,
    })) {
      if (intoId === SELF_ID) continue
      offer(
        row,
        getEntityRow(db, intoId),
        confidence,
        organizationContext === 'same' ? [reason, 'sameOrganization'] : [reason],
      )
    }
  }
  const names = ctx.names()
  return [...pairs.values()]
    .sort((a, b) => b.confidence - a.confidence)
    .slice(0, MOST_PAIRS)
    .map(pair => ({ ...pair, otherRole: roleDisambiguator(db, pair.otherId, names) }))
}
