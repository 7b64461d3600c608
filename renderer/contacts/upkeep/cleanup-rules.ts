import type { CleanupScan } from '../../../bridge/vault.ts'
import { firstAttribute } from '../../../common/identity/entities.ts'
import { invertVaultOp } from '../../../common/identity/invert-vault-op.ts'
import type { MergeSuggestion } from '../../../common/identity/merge-candidates.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { Translate } from '../../texts/language.tsx'

/** Without the user, and without what has left the store since the scan. */
export function sanitizeCleanupScan(scan: CleanupScan, store: VaultStore): CleanupScan {
  const isContact = (id: string) => id !== SELF_ID && entityById(store, id) !== undefined
  return {
    removalCandidates: scan.removalCandidates.filter(({ id }) => isContact(id)),
    mergeSuggestions: scan.mergeSuggestions.filter(
      ({ intoId, fromId }) => intoId !== fromId && isContact(intoId) && isContact(fromId),
    ),
  }
}

export function pairNames({ intoId, fromId }: MergeSuggestion, store: VaultStore) {
  return { intoName: entityById(store, intoId)?.name ?? '', fromName: entityById(store, fromId)?.name ?? '' }
}

export function mergeReasons(
  { intoId, fromId, reason, organizationContext }: MergeSuggestion,
  store: VaultStore,
  t: Translate,
): string[] {
  const lines = [t(reason === 'nickname' ? 'duplicates.reasonNickname' : 'duplicates.reasonNamePrefix')]
  const [organization, other] = [intoId, fromId].map(id => {
    const entity = entityById(store, id)
    return entity && firstAttribute(entity, 'org')
  })
  if (organizationContext === 'different') lines.push(t('duplicates.reasonDifferentOrganizations'))
  else if (
    organizationContext === 'same' &&
    organization &&
    organization.toLowerCase() === other?.toLowerCase()
  )
    lines.push(t('duplicates.reasonSameOrganization', { organization }))
  return lines
}

/** What takes back the merge that led from one store to the other; null when nothing was merged. */
export function inverseOfMerge(
  { intoId, fromId }: MergeSuggestion,
  before: VaultStore,
  after: VaultStore,
): VaultOp | null {
  const entry = after.audit
    .slice(before.audit.length)
    .findLast(({ op }) => op.op === 'mergeEntities' && op.into === intoId && op.from === fromId)
  return entry ? invertVaultOp(entry) : null
}
