/*
 * Maps free text for a relation to one of the known types, through a table of synonyms where
 * needed, and keeps the text as a label when nothing fits.
 */
import { RELATION_TYPES, type RelationType } from '../memory/records.ts'
import { ownValue } from '../values.ts'

/**
 * Keys must be lower case with underscores, the form that the text is brought into before the
 * lookup.
 */
const SYNONYMS: Record<string, RelationType> = {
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
  type: RelationType
  label: string | null
} {
  const word = text
    .toLowerCase()
    .trim()
    .replace(/[\s-]+/g, '_')
  // A known type is tried before the synonyms, and inherited properties such as "constructor" do
  // not count.
  const type = RELATION_TYPES.find(known => known === word) ?? ownValue(SYNONYMS, word)
  return type ? { type, label: null } : { type: 'custom', label: text.trim().slice(0, 60) || 'Related' }
}
