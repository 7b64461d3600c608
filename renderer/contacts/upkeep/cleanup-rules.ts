/*
 * Turns a suggested pair into the words shown for it: the two names, and the lines that say why
 * the pair was suggested. Both start from the pair's ids and look the entities up in the store.
 * Which family of texts is used depends only on the prefix of `intoId`.
 */
import { firstAttribute } from '../../../common/identity/entities.ts'
import type { MergeSuggestion } from '../../../common/identity/merge-candidates.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { Translate } from '../../texts/language.tsx'
import { contactSubtitle } from '../contact-list.ts'

const REASONS = {
  'same-name': 'duplicates.reasonSameName',
  nickname: 'duplicates.reasonNickname',
  'name-prefix': 'duplicates.reasonNamePrefix',
} as const

/** Others are two organisations, projects or tools. */
export const isOfPeople = ({ intoId }: MergeSuggestion) => intoId.startsWith('person:')

/** The texts that say what a pair is. */
export const textsFor = (pair: MergeSuggestion) => (isOfPeople(pair) ? 'duplicates' : 'duplicates.others')

/** With what else is known of them, since both may have the same name. */
export function pairNames(pair: MergeSuggestion, store: VaultStore, t: Translate) {
  // An id that resolves to nothing gives undefined here, which the defaults above turn into an
  // empty name. An entity without details keeps its bare name.
  const [intoName = '', fromName = ''] = [pair.intoId, pair.fromId].map(id => {
    const entity = entityById(store, id)
    const details = entity && contactSubtitle(entity, store, t)
    return details ? t(`${textsFor(pair)}.person`, { name: entity.name, details }) : entity?.name
  })
  return { intoName, fromName }
}

export function mergeReasons(pair: MergeSuggestion, store: VaultStore, t: Translate): string[] {
  const { intoId, fromId, reason, organizationContext } = pair
  const lines = [t(REASONS[reason])]
  // The order follows the ids, so `organization` belongs to `intoId` and its spelling is the one
  // shown: "North" and "NORTH" count as equal and read "North".
  const [organization, other] = [intoId, fromId].map(id => {
    const entity = entityById(store, id)
    return entity && firstAttribute(entity, 'org')
  })
  if (organizationContext === 'different') lines.push(t(`${textsFor(pair)}.reasonDifferentOrganizations`))
  else if (
    organizationContext === 'same' &&
    organization &&
    organization.toLowerCase() === other?.toLowerCase()
  )
    lines.push(t(`${textsFor(pair)}.reasonSameOrganization`, { organization }))
  return lines
}
