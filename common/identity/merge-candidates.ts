import { JAPANESE, UNSPACED } from '../scripts.ts'
import { distinctValues } from '../values.ts'
import { employersOf } from './entities.ts'
import { compareIds } from './entity-ids.ts'
import { endOfName, nameWords, normalizeNameKey, spokenCompany, withoutLegalForm } from './name-key.ts'
import { entityById, resolveEntityId } from './resolve-entity.ts'
import type { VaultEntity, VaultEntityKind, VaultStore } from './vault-store.ts'

interface MergeCandidate {
  intoId: string
  fromId?: string
  reason: 'same-name' | 'nickname' | 'name-prefix'
  confidence: number
  /** Only when both sides have an employer on record. */
  organizationContext?: 'same' | 'different'
}

/** A pair of likely duplicates; `intoId` is the id that sorts first. */
export type MergeSuggestion = MergeCandidate & { fromId: string }

interface MergeCandidateOptions {
  /** The entity that the name belongs to. */
  excludeEntityId?: string
  /** Ids or names known to be other people. */
  distinctSpeakerEntityIds?: readonly string[]
  organization?: string
}

const NICKNAME_GROUPS: ReadonlyArray<readonly string[]> = [
  ['alexander', 'alex', 'alessandro', 'ale'],
  ['giuseppe', 'beppe', 'peppe'],
  ['giovanni', 'gio'],
  ['francesco', 'frank', 'franco'],
  ['katherine', 'catherine', 'kate', 'katie'],
  ['william', 'will', 'bill'],
  ['robert', 'rob', 'bob'],
  ['michael', 'mike', 'michele', 'mick'],
]

const CONFIDENCE = { 'same-name': 0.9, nickname: 0.72, 'name-prefix': 0.68 }
const EMPLOYER_SHIFT = { same: 0.12, different: -0.1 }

interface KnownName {
  key: string
  /** The same with a space between all words, also of a Japanese name, and without a company's legal form. */
  words: string
}

/** A family name alone that more people have tells nothing of whom it means. */
const MOST_NAMESAKES = 3

const NICKNAME_OF = new Map(NICKNAME_GROUPS.flatMap(group => group.map(name => [name, group[0]!])))

const isNicknamePair = (a: string, b: string) => a !== b && (NICKNAME_OF.get(a) ?? a) === NICKNAME_OF.get(b)

/** One name is the leading words of the other: "lina" and "lina ostrem". */
const namePrefixMatch = (a: string, b: string) => a === b || a.startsWith(`${b} `) || b.startsWith(`${a} `)

function likeness(a: KnownName, b: KnownName): MergeCandidate['reason'] | null {
  if (a.key === b.key) return 'same-name'
  if (isNicknamePair(a.key, b.key)) return 'nickname'
  const isSameCompany = spokenCompany(a.key) === spokenCompany(b.key)
  return isSameCompany || namePrefixMatch(a.words, b.words) ? 'name-prefix' : null
}

/** The likely duplicates of a name, best first. */
export function mergeCandidates(
  store: VaultStore,
  name: string,
  kind: VaultEntityKind = 'person',
  options: MergeCandidateOptions = {},
): MergeCandidate[] {
  return mergeCandidateFinder(store)(name, kind, options)
}

/** `mergeCandidates` for many names of one store: each is compared only with names that begin alike. */
export function mergeCandidateFinder(store: VaultStore) {
  const families = new Map<string, Array<{ entity: VaultEntity; known: KnownName }>>()
  const namesakes = new Map<string, Set<VaultEntity>>()
  for (const entity of Object.values(store.entities)) {
    for (const known of knownNames([entity.name, ...entity.aliases], entity.kind)) {
      for (const name of entity.kind === 'person' ? japaneseFamilyNames(known) : [])
        namesakes.set(name, (namesakes.get(name) ?? new Set()).add(entity))
      for (const family of familiesOf(known)) {
        const members = families.get(family) ?? []
        members.push({ entity, known })
        families.set(family, members)
      }
    }
  }

  /** Of 伊藤 or 伊藤健一 the other one. */
  const shortened = (asked: KnownName): VaultEntity[] => {
    const peopleOf = (familyName: string) => {
      const people = namesakes.get(familyName) ?? new Set()
      return people.size <= MOST_NAMESAKES ? [...people] : []
    }
    const bare = japaneseFamilyNames(asked)
      .filter(name => peopleOf(name).length > 0)
      .flatMap(name => families.get(name) ?? [])
      .filter(({ known }) => japaneseFamilyNames(asked).includes(known.words))
    return [...peopleOf(asked.words), ...bare.map(({ entity }) => entity)]
  }

  return (name: string, kind: VaultEntityKind, options: MergeCandidateOptions = {}): MergeCandidate[] => {
    const { excludeEntityId, distinctSpeakerEntityIds = [], organization } = options
    const own = excludeEntityId ? entityById(store, excludeEntityId) : undefined
    const skipped = new Set([
      own?.id,
      ...(own?.notSameAs ?? []),
      ...distinctSpeakerEntityIds.map(id => resolveEntityId(store, id) ?? id),
    ])

    const reasons = new Map<string, MergeCandidate['reason']>()
    const consider = (entity: VaultEntity, reason: MergeCandidate['reason'] | null) => {
      if (entity.kind !== kind || skipped.has(entity.id) || (own && entity.notSameAs?.includes(own.id)))
        return
      const earlier = reasons.get(entity.id)
      if (reason && (!earlier || CONFIDENCE[reason] > CONFIDENCE[earlier])) reasons.set(entity.id, reason)
    }
    for (const asked of knownNames([name, ...(own?.aliases ?? [])], kind)) {
      for (const { entity, known } of familiesOf(asked).flatMap(family => families.get(family) ?? []))
        consider(entity, likeness(asked, known))
      if (kind === 'person') for (const entity of shortened(asked)) consider(entity, 'name-prefix')
    }
    if (reasons.size === 0) return []

    const ownEmployers = own ? employersOf(store, own.id) : []
    const employers = organization
      ? [resolveEntityId(store, organization, 'org') ?? organization]
      : ownEmployers
    return [...reasons]
      .map(([intoId, reason]): MergeCandidate => {
        const context = employerContext(store, intoId, employers)
        return {
          intoId,
          ...(own && { fromId: own.id }),
          reason,
          confidence: Math.min(
            1,
            Number((CONFIDENCE[reason] + (context ? EMPLOYER_SHIFT[context] : 0)).toFixed(2)),
          ),
          ...(context && { organizationContext: context }),
        }
      })
      .sort((a, b) => b.confidence - a.confidence || compareIds(a.intoId, b.intoId))
  }
}

function employerContext(store: VaultStore, id: string, reference: string[]) {
  const employers = reference.length > 0 ? employersOf(store, id) : []
  if (employers.length === 0) return undefined
  return employers.some(employer => reference.includes(employer)) ? 'same' : 'different'
}

function knownNames(names: string[], kind: VaultEntityKind): KnownName[] {
  return distinctValues(names).flatMap(name => {
    const key = normalizeNameKey(name)
    const bare = kind === 'org' ? withoutLegalForm(name) : name
    return key ? { key, words: JAPANESE.test(name) ? nameWords(bare).join(' ') : key } : []
  })
}

/** What may be the family name of 伊藤健一: written without a space, it doesn't tell where that ends. */
function japaneseFamilyNames({ words }: KnownName): string[] {
  if (!UNSPACED.test(words)) return []
  const first = words.split(' ', 1)[0]!
  if (first !== words) return [first]
  return [1, 2, 3]
    .map(rest => words.slice(0, -rest))
    .filter(name => name && endOfName(words, name) === 'start')
}

/** Two, if a Japanese name is written with a space: it is compared with 田中 and with 田中太郎. */
function familiesOf({ key, words }: KnownName): string[] {
  const family = familyOf(words)
  return key === words ? [family] : [family, familyOf(key)]
}

function familyOf(name: string): string {
  const first = name.split(' ', 1)[0]!
  return NICKNAME_OF.get(first) ?? first
}
