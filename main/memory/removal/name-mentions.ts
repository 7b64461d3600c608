import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow } from '../db/row-types.ts'
import { listEntityRows, rowAliases } from '../rows/entities.ts'
import { containsName } from '../rules/name-in-text.ts'
import { emailsIn, formsOfAddress, isName, plainText } from './forms-of-address.ts'

/** First names that are ordinary words, or months, at the start of a sentence or inside one. */
const COMMON_WORDS = new Set(
  `will may mark grant bill rose art pat sue rich chase hope faith joy grace dawn june april august summer frank page
   dean rob skip ray sandy chance miles drew jack max guy hunter angel christian dale glen penny ruby amber`.split(
    /\s+/,
  ),
)

export interface Mentions {
  /** Of the history nothing may stay that names the entity. */
  inHistory(text: string): boolean
  /** What was learned is about a person whom it names, but a project or an organisation is named beside others. */
  inLearned(text: string): boolean
}

/** What an entity is called, and its e-mail addresses, but for one that others have too. */
export function namesOf(db: MemoryDb, store: VaultStore, id: string): string[] {
  const learned = db.all<{ subject_id: string; text: string }>(
    `SELECT subject_id, COALESCE(object_text, statement) AS text FROM items WHERE predicate LIKE '%mail%'`,
  )
  const known = [
    ...Object.values(store.entities).map(entity => ({
      id: entity.id,
      text: JSON.stringify(entity.attributes),
    })),
    ...learned.map(({ subject_id, text }) => ({ id: subject_id, text })),
  ].flatMap(({ id: holder, text }) =>
    emailsIn(text ?? '').map(email => ({ holder, email: email.toLowerCase() })),
  )
  const others = known.filter(({ holder }) => holder !== id).map(({ email }) => email)
  const entity = entityById(store, id)
  return distinctValues([
    entity?.name,
    ...(entity?.aliases ?? []),
    ...known.flatMap(({ holder, email }) => (holder === id && !others.includes(email) ? email : [])),
  ])
}

/** Tells whether a text names an entity that goes, and not one that stays: "Anna" may well be Anna Berg. */
export function mentionsOf(
  db: MemoryDb,
  { id, kind }: Pick<EntityRow, 'id' | 'kind'>,
  names: readonly string[],
): Mentions {
  const others = listEntityRows(db, { includeArchived: true })
    .filter(other => other.id !== id)
    .flatMap(other => [other.name, ...rowAliases(other)].map(name => ({ kind: other.kind, name })))
  const holds = (other: string, name: string) => containsName(normalizeNameKey(other), normalizeNameKey(name))
  const isShared = (name: string) => others.some(other => other.kind === kind && holds(other.name, name))
  const own = names.filter(name => !isShared(name))
  const called = kind === 'person' ? addressPattern(names, others) : null
  const isCalled = (text: string) => {
    const plain = plainText(text)
    return called !== null && [...plain.matchAll(called)].some(([match]) => isName(match, plain))
  }
  const longer = others
    .map(({ name }) => name)
    .filter(other => own.some(name => holds(other, name)) || isCalled(other))
  const inHistory = (text: string) => {
    const rest = longer.reduce((left, other) => left.replaceAll(other, ' '), text.replaceAll('\\n', ' '))
    return own.some(name => mentionsName(rest, name)) || isCalled(rest)
  }
  return { inHistory, inLearned: text => kind === 'person' && inHistory(text) }
}

/** What a person is called beside their full names, unless another contact may be called so too. */
function addressPattern(
  names: readonly string[],
  others: ReadonlyArray<{ kind: string; name: string }>,
): RegExp | null {
  const taken = new Set(
    others.flatMap(({ kind, name }) =>
      kind === 'person' ? formsOfAddress(name).map(({ form }) => form) : [],
    ),
  )
  const patterns = names
    .flatMap(formsOfAddress)
    .flatMap(({ form, pattern }) => (taken.has(form) ? [] : pattern))
  return patterns.length > 0 ? new RegExp(patterns.join('|'), 'giu') : null
}

/** As a whole word. A name of one word must match in case too, or deleting "Wood" would erase every wood. */
function mentionsName(text: string, name: string): boolean {
  if (/\s/.test(name)) return containsName(text.toLowerCase(), name.toLowerCase())
  return !COMMON_WORDS.has(name.toLowerCase()) && containsName(text, name)
}
