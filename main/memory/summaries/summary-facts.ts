/*
 * Gathers what is known of an entity as lines of text: the present job or role first, then
 * relations, items and notes, with names filled in and the user addressed as "you". The lines go
 * into the prompt and are also hashed one by one to tell whether a stored summary is still true.
 * So their wording is part of what is stored: rewording a line makes summaries written from it
 * look as if they had lost a fact.
 */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { ROLE_PREDICATES } from '../../../common/memory/predicates.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { dayOf } from '../db/times.ts'
import { relationDetails, relationToUserSentence } from '../prompts/relation-sentences.ts'
import { type OwnerIdentity, rewriteSelfReferences } from '../prompts/self-references.ts'
import { ITEM_NOT_EXCLUDED, RELATION_NOT_EXCLUDED } from '../rows/evidence.ts'
import { currentJob } from '../rows/jobs.ts'
import type { NameResolver } from '../rows/names.ts'
import { roleDisambiguator } from '../search/names/role-line.ts'

/**
 * The lines that an entity's summary is written from, without what only excluded meetings taught; the user is "you" in
 * them. With `room` for more than once the usual number, also those that newer ones have displaced.
 */
export function entitySummaryFacts(
  db: MemoryDb,
  entityId: string,
  names: NameResolver,
  owner: OwnerIdentity | null,
  room = 1,
): string[] {
  const addressed = (text: string, firstName = false) => rewriteSelfReferences(text, owner, { firstName })
  const { employment: job, role } = currentJob(db, entityId, { skipExcluded: true })
  const now = job ? nowLine(job, role, names) : roleDisambiguator(db, entityId, names)
  // Leaves out only pending relations, so one that has ended can still be told as part of the
  // past.
  const relations = db.all<RelationRow>(
    `SELECT * FROM relations WHERE (from_id = ? OR to_id = ?) AND status <> 'pending' AND ${RELATION_NOT_EXCLUDED}
     ORDER BY COALESCE(valid_from, created_at) DESC LIMIT ${20 * room}`,
    entityId,
    entityId,
  )
  /** The line above them says it. */
  const isJob = (item: ItemRow) =>
    job && item.subject_id === entityId && [...ROLE_PREDICATES, 'employer'].includes(item.predicate)
  // Only active items count, so a completed promise leaves the lines. Those that repeat the job
  // are taken out after the limit, which can leave fewer than 30.
  const items = db
    .all<ItemRow>(
      `SELECT * FROM items WHERE (subject_id = ? OR owner_id = ? OR counterparty_id = ?) AND status = 'active' AND ${ITEM_NOT_EXCLUDED}
       ORDER BY sticky DESC, observed_at DESC LIMIT ${30 * room}`,
      entityId,
      entityId,
      entityId,
    )
    .filter(item => !isJob(item))
  // Just the first 600 characters of a note are used below, so a change after them alters no line.
  const notes = db.column(
    `SELECT text FROM notes WHERE entity_id = ? AND deleted_at IS NULL ORDER BY created_at DESC LIMIT ${3 * room}`,
    entityId,
  )
  return [
    ...(now ? [addressed(`Now${job ? ' (current, overrides older facts)' : ''}: ${now}`)] : []),
    ...relations.map(relation => relationLine(relation, names)),
    ...items.map(item => {
      // The user's first name is looked for only in items that the user is part of; elsewhere it
      // may mean somebody else.
      const withUser = [item.subject_id, item.owner_id, item.counterparty_id].includes(SELF_ID)
      const state = item.kind === 'commitment' ? `, ${promiseDetails(item, names)}` : ''
      return `${addressed(item.statement, withUser)} (${dayOf(item.observed_at)}${state})`
    }),
    ...notes.map(text => `User note: ${addressed(text.slice(0, 600))}`),
  ]
}

/** Who promised it to whom: its own words often name neither. */
function promiseDetails(item: ItemRow, names: NameResolver): string {
  const called = (id: string) => (id === SELF_ID ? 'you' : names.name(id))
  const receiver = item.counterparty_id ? ` to ${called(item.counterparty_id)}` : ''
  // Without an owner the subject is the one who promised. `inFormerWords` cuts this part out by
  // its wording, so the two have to change together.
  return `promised by ${called(item.owner_id ?? item.subject_id)}${receiver}, commitment ${item.status}`
}

function nowLine(job: RelationRow, role: string | null, names: NameResolver): string {
  // Role "Cook" at Acme from 2024-05 gives "Cook, Acme since 2024-05"; without role and date only
  // "Acme" remains.
  const since = job.valid_from ? ` since ${job.valid_from}` : ''
  return `${role ? `${role}, ` : ''}${names.name(job.to_id)}${since}`
}

function relationLine(relation: RelationRow, names: NameResolver): string {
  const { from_id, to_id, label, type } = relation
  // Where there is no sentence addressed to the user, names and label make one: `works_at` without
  // a label gives "Ann works at Acme".
  return (
    relationToUserSentence(relation, id => names.name(id)) ??
    `${names.name(from_id)} ${label || type.replace('_', ' ')} ${names.name(to_id)}${relationDetails(relation)}`
  )
}
