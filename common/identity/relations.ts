import { ownValue } from '../values.ts'

export const RELATION_TYPES = [
  'works_at',
  'client_of',
  'partner_of',
  'investor_in',
  'friend_of',
  'colleague_of',
  'reports_to',
  'member_of',
  'owner_of',
  'introduced_by',
  'family_of',
  'knows',
] as const

type KnownRelationType = (typeof RELATION_TYPES)[number]

const SYNONYMS: Record<string, KnownRelationType> = {
  employed_by: 'works_at',
  employee_of: 'works_at',
  works_for: 'works_at',
  ceo_of: 'works_at',
  cmo_of: 'works_at',
  founder_of: 'owner_of',
  owns: 'owner_of',
  client: 'client_of',
  customer_of: 'client_of',
  partner: 'partner_of',
  business_partner_of: 'partner_of',
  investor: 'investor_in',
  friend: 'friend_of',
  colleague: 'colleague_of',
  manager_of: 'colleague_of',
  reports: 'reports_to',
  member: 'member_of',
  family: 'family_of',
  knows_of: 'knows',
}

/** "Employed-By" is "works_at"; a text that names no known type becomes the label of a "custom" relation. */
export function canonicalRelationType(text: string): {
  type: KnownRelationType | 'custom'
  label: string | null
} {
  const word = text
    .toLowerCase()
    .trim()
    .replace(/[\s-]+/g, '_')
  const type = RELATION_TYPES.find(known => known === word) ?? ownValue(SYNONYMS, word)
  return type ? { type, label: null } : { type: 'custom', label: text.trim().slice(0, 60) || 'Related' }
}
