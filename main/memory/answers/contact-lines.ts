/** What the contacts tell: the user recorded it, so no meeting needs to hold it. */

import { entityById } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID, type VaultEntity } from '../../../common/identity/vault-store.ts'
import { stemTokens } from '../../../common/search/full-text.ts'
import { distinctValues } from '../../../common/values.ts'
import { attributeText } from '../../identity/model/vault-digest.ts'
import type { MemoryContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { RelationRow } from '../db/row-types.ts'
import { timeSlices } from '../db/time-slices.ts'
import { nowIso, today } from '../db/times.ts'
import { oneLine } from '../prompts/evidence-blocks.ts'
import { RELATION_NOT_EXCLUDED } from '../rows/evidence.ts'
import { currentJobs, withCurrentJob } from '../rows/jobs.ts'
import { contentTerms } from '../search/question/terms.ts'

const NOTE_CHARACTERS = 300
const MOST_RELATIONS = 5_000
const SHOWN_RELATIONS = 40

export interface KnownContact {
  id: string
  name: string
  /** Attributes, relationships and notes. */
  details: string
}

/** Everybody of whom something is recorded. */
export async function knownContacts(ctx: MemoryContext): Promise<KnownContact[]> {
  const { store } = ctx.identity
  const jobs = currentJobs(ctx.db, { skipExcluded: true })
  // Undefined for an id that the store doesn't know, on which the loop below relies to skip
  // relations with a missing end.
  const nameOf = (id: string) => (id === SELF_ID ? 'the user' : entityById(store, id)?.name)
  // The order matters beyond the limit: phrases are added newest first, so a contact with more
  // than SHOWN_RELATIONS keeps the latest.
  const relations = await ctx.db.allAsync<RelationRow>(
    `SELECT * FROM relations WHERE status = 'active' AND (valid_to IS NULL OR valid_to > ?) AND ${RELATION_NOT_EXCLUDED}
     ORDER BY updated_at DESC LIMIT ${MOST_RELATIONS}`,
    nowIso(),
  )
  const phrases = new Map<string, string[]>()
  const add = (id: string, phrase: string) => {
    const known = phrases.get(id) ?? []
    phrases.set(id, known)
    if (known.length < SHOWN_RELATIONS) known.push(phrase)
  }
  for (const { from_id: from, to_id: to, type, label, role, valid_from: since } of relations) {
    const [source, target] = [nameOf(from), nameOf(to)]
    if (!source || !target) continue
    // The query leaves out relations that have ended but not those yet to begin, so a future start
    // has to be said in words.
    const start = since && since > today() ? ` from ${since} (not yet)` : ''
    // A relation of type "works_at" from Ana to Acme with role "CTO" and no label reads "works at
    // Acme as CTO" for Ana, and "Ana (works at Acme as CTO)" for Acme.
    const phrase = `${label || type.replaceAll('_', ' ')} ${target}${role ? ` as ${role}` : ''}${start}`
    add(from, phrase)
    add(to, `${source} (${phrase})`)
  }
  return Object.values(store.entities).flatMap(entity => {
    // Empty details drop the contact from the list, which is how archived ones and those with
    // nothing recorded disappear. An archived contact can still be named in the phrases of others.
    const details = entity.archived
      ? ''
      : detailsOf(withCurrentJob(entity, jobs, store), phrases.get(entity.id) ?? [])
    return details ? { id: entity.id, name: nameOf(entity.id)!, details } : []
  })
}

/**
 * The user's own aliases are left out. Each part is brought to one line before joining, since
 * notes may hold line breaks.
 */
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

/**
 * Those that share most words with the question come first, then those in the evidence, which may be out of date;
 * `matches` tells how many share any.
 */
export async function contactsForQuestion(
  db: MemoryDb,
  contacts: readonly KnownContact[],
  question: string,
  inEvidence: ReadonlySet<string>,
): Promise<{ ranked: KnownContact[]; matches: number }> {
  const wanted = new Set(stemTokens(contentTerms(question).join(' ')))
  const giveWay = timeSlices(db, 10)
  const scored: Array<{ contact: KnownContact; shared: number }> = []
  for (const contact of contacts) {
    // Stemming every contact is long synchronous work, so the loop offers to yield between
    // contacts.
    await giveWay()
    const stems = stemTokens(`${contact.name} ${contact.details}`).filter(stem => wanted.has(stem))
    // Distinct stems count, so a long note that repeats one word of the question scores 1 for it,
    // not more.
    scored.push({ contact, shared: new Set(stems).size })
  }
  const isShown = ({ contact }: (typeof scored)[number]) => Number(inEvidence.has(contact.id))
  // Being in the evidence only breaks ties. Contacts that share nothing stay in the list, at its
  // end, and it is for the caller to cut it using the number of matches.
  scored.sort((a, b) => b.shared - a.shared || isShown(b) - isShown(a))
  return {
    ranked: scored.map(({ contact }) => contact),
    matches: scored.filter(({ shared }) => shared > 0).length,
  }
}
