import type { MemoryRelation } from '../../../common/memory/records.ts'
import type { Translate } from '../../texts/language.tsx'

/**
 * What stands before the other one's name on the page of `entityId`: "Reports to" Anna, but "Direct report" Ben. A word
 * of the user's own can't be turned round, so an arrow shows which way it runs.
 */
export function relationWords(
  { type, label, fromId }: Pick<MemoryRelation, 'type' | 'label' | 'fromId'>,
  entityId: string,
  t: Translate,
): string {
  const isFromHere = fromId === entityId
  if (label?.trim()) return isFromHere ? `${label.trim()} →` : `${label.trim()} ←`
  switch (type) {
    case 'client_of':
    case 'investor_in':
    case 'member_of':
    case 'owner_of':
      return t(isFromHere ? `memory.relation.fromHere.${type}` : `memory.relation.types.${type}`)
    case 'works_at':
    case 'reports_to':
    case 'introduced_by':
    case 'knows':
      return t(isFromHere ? `memory.relation.types.${type}` : `memory.relation.toHere.${type}`)
    default:
      return t(`memory.relation.types.${type}`)
  }
}
