import { nameWords, normalizeNameKey, textKey } from '../../../common/identity/name-key.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { UNSPACED } from '../../../common/scripts.ts'
import { distinctValues, escapeRegExp } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow } from '../db/row-types.ts'
import { listEntityRows, rowAliases } from '../rows/entities.ts'
import { containsFirstName, containsName, isLatinText, isSearchableKey } from '../rules/name-in-text.ts'
import { addressPattern } from '../search/names/short-names.ts'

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
  /**
   * What was learned is about a person whom it names, but a project or an organisation is named beside others. A first
   * name is too little: who "moves to Sydney" has nothing to do with Sydney Clarke.
   */
  inLearned(text: string): boolean
  /** As what somebody is called who isn't known yet: "Nora" or "Nora Q.", but not "Nora Berg". */
  asSubject(name: string): boolean
}

interface NamePart {
  part: string
  /** Hardly anything else is called that. */
  isTelling: boolean
  isAddressed(key: string): boolean
}

const emailsIn = (text: string) => text.match(/[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)+/g) ?? []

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
  const parts = kind === 'person' ? names.flatMap(partsOf).filter(({ part }) => !isShared(part)) : []
  const longer = others
    .map(({ name }) => name)
    .filter(other => [...own, ...parts.map(({ part }) => part)].some(name => holds(other, name)))
  const tells = (text: string, byFirstName: boolean) => {
    const rest = longer.reduce((left, other) => left.replaceAll(other, ' '), text.replaceAll('\\n', ' '))
    const key = textKey(rest)
    // nora.quist@… and Nora_Quist.pdf
    const spaced = rest.replace(/(?<=\p{L})[._](?=\p{L})/gu, ' ')
    return (
      own.some(
        name => (byFirstName || !isOneWord(name)) && (mentionsName(rest, name) || mentionsName(spaced, name)),
      ) ||
      parts.some(
        ({ part, isTelling, isAddressed }) =>
          containsFirstName(rest, key, part, true) && ((byFirstName && isTelling) || isAddressed(key)),
      )
    )
  }
  const called = [...own, ...parts.filter(({ isTelling }) => isTelling).map(({ part }) => part)]
  const calledKeys = new Set(called.map(normalizeNameKey))
  return {
    inHistory: text => tells(text, true),
    inLearned: text => kind === 'person' && tells(text, false),
    asSubject: name => kind === 'person' && (calledKeys.has(normalizeNameKey(name)) || tells(name, false)),
  }
}

const isOneWord = (name: string) => !/[\s@]/.test(name) && !UNSPACED.test(name)

/** Many family names are words, days or places, so that one counts only where somebody is addressed by it. */
function partsOf(name: string): NamePart[] {
  const words = name.includes('@') ? [] : nameWords(name)
  const [first = '', ...rest] = words
  const isTelling = isLatinText(first) && !COMMON_WORDS.has(first)
  const family = rest.at(-1)
  // Nora Q.
  const shortened = new RegExp(String.raw`(?<!\p{L})${escapeRegExp(`${first} ${family?.[0]}`)}(?!\p{L})`, 'u')
  return distinctValues([first, family, rest.join(' ')])
    .filter(isSearchableKey)
    .map(part => {
      const address = addressPattern(part, first[0]!)
      const tellsFirst = part === first && isTelling
      return {
        part,
        isTelling: tellsFirst,
        isAddressed: key => address.test(key) || (tellsFirst && shortened.test(key)),
      }
    })
}

/** As a whole word. A name of one word must match in case too, or deleting "Wood" would erase every wood. */
function mentionsName(text: string, name: string): boolean {
  if (/\s/.test(name)) return containsName(text.toLowerCase(), name.toLowerCase())
  return !COMMON_WORDS.has(name.toLowerCase()) && containsName(text, name)
}
