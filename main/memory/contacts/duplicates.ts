/*
 * Finds people and organisations that are probably recorded twice. Each visible row is compared
 * with the identity store for similar names, the matches are checked against the database, and the
 * surest pairs come back with reasons in the user's language.
 */
import { mergeCandidateFinder } from '../../../common/identity/merge-candidates.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { DuplicatePair } from '../../../common/memory/views.ts'
import type { MemoryContext } from '../context/context.ts'
import { getEntityRow, listEntityRows } from '../rows/entities.ts'
import { roleDisambiguator } from '../search/names/role-line.ts'

const REASONS = {
  'same-name': { en: 'Same name', ja: '同じ名前' },
  nickname: { en: 'Nickname match', ja: 'ニックネームが一致' },
  'name-prefix': { en: 'Name prefix match', ja: '名前の一部が一致' },
  sameOrganization: { en: 'Same organization', ja: '同じ組織' },
}
/**
 * Also bounds the role lookups, which run only for pairs that survive the cut.
 */
const MOST_PAIRS = 50

/** People and organisations that are probably in the memory twice; with an id, only the pairs of that entity. */
export function duplicates(ctx: MemoryContext, entityId?: string): DuplicatePair[] {
  const { db } = ctx
  const similarTo = mergeCandidateFinder(ctx.identity.store)
  const pairs = new Map<string, Omit<DuplicatePair, 'otherRole'>>()
  for (const row of entityId ? [getEntityRow(db, entityId)] : listEntityRows(db)) {
    // A given id may have no row. The user is left out here and as a candidate below.
    if (!row || row.archived || row.id === SELF_ID || (row.kind !== 'person' && row.kind !== 'org')) continue
    for (const candidate of similarTo(row.name, row.kind, { excludeEntityId: row.id })) {
      const other = candidate.intoId === SELF_ID ? undefined : getEntityRow(db, candidate.intoId)
      // Sorted ids give one key for both directions, so Kate with Katherine and Katherine with
      // Kate make one pair, kept from the side met first.
      const pair = [row.id, candidate.intoId].sort().join('|')
      if (!other || other.archived || pairs.has(pair)) continue
      const { confidence, reason, organizationContext } = candidate
      const reasons = organizationContext === 'same' ? [reason, 'sameOrganization' as const] : [reason]
      pairs.set(pair, {
        entityId: row.id,
        otherId: other.id,
        otherName: other.name,
        confidence,
        reasons: reasons.map(each => REASONS[each][ctx.lang()]),
      })
    }
  }
  const names = ctx.names()
  return [...pairs.values()]
    .sort((a, b) => b.confidence - a.confidence)
    .slice(0, MOST_PAIRS)
    .map(pair => ({ ...pair, otherRole: roleDisambiguator(db, pair.otherId, names) }))
}
