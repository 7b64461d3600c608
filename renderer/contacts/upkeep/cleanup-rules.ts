import { firstAttribute } from '../../../common/identity/entities.ts'
import type { MergeSuggestion } from '../../../common/identity/merge-candidates.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { Translate } from '../../texts/language.tsx'

const REASONS = {
  'same-name': 'duplicates.reasonSameName',
  nickname: 'duplicates.reasonNickname',
  'name-prefix': 'duplicates.reasonNamePrefix',
} as const

export function pairNames({ intoId, fromId }: MergeSuggestion, store: VaultStore) {
  return { intoName: entityById(store, intoId)?.name ?? '', fromName: entityById(store, fromId)?.name ?? '' }
}

export function mergeReasons(
  { intoId, fromId, reason, organizationContext }: MergeSuggestion,
  store: VaultStore,
  t: Translate,
): string[] {
  const lines = [t(REASONS[reason])]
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
