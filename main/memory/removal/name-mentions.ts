import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow } from '../db/row-types.ts'
import { listEntityRows, rowAliases } from '../rows/entities.ts'
import { containsName } from '../rules/name-in-text.ts'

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
  const families = kind === 'person' ? names.flatMap(familyName).filter(family => !isShared(family)) : []
  const own = [
    ...names.filter(name => !isShared(name)),
    ...families.flatMap(family => ['さん', '様', '氏'].map(title => family + title)),
  ]
  const longer = others.map(({ name }) => name).filter(other => own.some(name => holds(other, name)))
  const inHistory = (text: string) => {
    const rest = longer.reduce((left, other) => left.replaceAll(other, ' '), text.replaceAll('\\n', ' '))
    return own.some(name => mentionsName(rest, name))
  }
  return { inHistory, inLearned: text => kind === 'person' && inHistory(text) }
}

/** A Japanese sentence says 高橋さん of 高橋 直人. Shorter ones end other names: 林 is in 小林. */
const familyName = (name: string) => /^(\p{Script=Han}{2,})\s/u.exec(name)?.slice(1) ?? []

/** As a whole word. A name of one word must match in case too, or deleting "Wood" would erase every wood. */
function mentionsName(text: string, name: string): boolean {
  if (/\s/.test(name)) return containsName(text.toLowerCase(), name.toLowerCase())
  return !COMMON_WORDS.has(name.toLowerCase()) && containsName(text, name)
}
