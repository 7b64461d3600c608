/** What the contacts tell: the user recorded it, so no meeting needs to hold it. */
import { SELF_ID, type VaultEntity } from '../../../common/identity/vault-store.ts'
import { stemTokens } from '../../../common/memory/full-text.ts'
import { distinctValues } from '../../../common/values.ts'
import { attributeText } from '../../identity/model/vault-digest.ts'
import type { MemoryContext } from '../context.ts'
import type { RelationRow } from '../db/row-types.ts'
import { oneLine } from '../prompts/evidence-blocks.ts'
import { RELATION_NOT_EXCLUDED } from '../rows/evidence.ts'
import { contentTerms } from '../search/question/terms.ts'

const NOTE_CHARACTERS = 300
const MOST_RELATIONS = 5_000

export interface KnownContact {
  id: string
  name: string
  /** Attributes, relationships and notes. */
  details: string
}

/** Everybody of whom something is recorded. */
export function knownContacts(ctx: MemoryContext): KnownContact[] {
  const { db, identity } = ctx
  const resolver = ctx.names()
  const nameOf = (id: string) => (id === SELF_ID ? 'the user' : resolver.name(id))
  const relations = db.all<RelationRow>(
    `SELECT * FROM relations WHERE status = 'active' AND (valid_to IS NULL OR valid_to > ?) AND ${RELATION_NOT_EXCLUDED}
     ORDER BY updated_at DESC LIMIT ${MOST_RELATIONS}`,
    ctx.nowIso(),
  )
  const sentences = new Map<string, string[]>()
  for (const { from_id: from, to_id: to, type, label, role } of relations) {
    const phrase = `${label || type.replaceAll('_', ' ')} ${nameOf(to)}${role ? ` as ${role}` : ''}`
    sentences.set(from, [...(sentences.get(from) ?? []), phrase])
    sentences.set(to, [...(sentences.get(to) ?? []), `${nameOf(from)} (${phrase})`])
  }
  return Object.values(identity.store.entities)
    .filter(({ archived }) => !archived)
    .map(entity => ({
      id: entity.id,
      name: nameOf(entity.id),
      details: detailsOf(entity, sentences.get(entity.id) ?? []),
    }))
    .filter(({ details }) => details)
}

function detailsOf({ id, aliases, attributes, notes }: VaultEntity, relations: string[]): string {
  return distinctValues([
    id !== SELF_ID && aliases.length > 0 ? `also called ${aliases.join(', ')}` : '',
    attributeText(attributes),
    ...relations,
    notes.trim() && `note: ${notes.trim().slice(0, NOTE_CHARACTERS)}`,
  ])
    .map(oneLine)
    .join('; ')
}

/** Those that share most words with the question come first; `matches` tells how many share any. */
export function contactsForQuestion(
  contacts: readonly KnownContact[],
  question: string,
): { ranked: KnownContact[]; matches: number } {
  const wanted = new Set(stemTokens(contentTerms(question).join(' ')))
  const scored = contacts
    .map(contact => ({
      contact,
      shared: new Set(stemTokens(`${contact.name} ${contact.details}`).filter(stem => wanted.has(stem))).size,
    }))
    .sort((a, b) => b.shared - a.shared)
  return {
    ranked: scored.map(({ contact }) => contact),
    matches: scored.filter(({ shared }) => shared > 0).length,
  }
}
