import { distinctValues } from '../values.ts'
import { employersOf } from './entities.ts'
import { compareIds } from './entity-ids.ts'
import { normalizeNameKey } from './name-key.ts'
import { entityById, resolveEntityId } from './resolve-entity.ts'
import { SELF_ID, type VaultEntity, type VaultEntityKind, type VaultStore } from './vault-store.ts'

interface MergeCandidate {
  intoId: string
  fromId?: string
  reason: 'nickname' | 'name-prefix'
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

const CONFIDENCE = { nickname: 0.72, 'name-prefix': 0.68 }
const EMPLOYER_SHIFT = { same: 0.12, different: -0.1 }

const isNicknamePair = (a: string, b: string) =>
  a !== b && NICKNAME_GROUPS.some(group => group.includes(a) && group.includes(b))
/** One name is the leading words of the other: "lina" and "lina ostrem". */
const namePrefixMatch = (a: string, b: string) => a.startsWith(`${b} `) || b.startsWith(`${a} `)

/** The likely duplicates of a name, best first. Entities of exactly that name are not among them. */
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
  const families = new Map<string, Array<{ entity: VaultEntity; key: string }>>()
  for (const entity of Object.values(store.entities)) {
    for (const key of nameKeys([entity.name, ...entity.aliases])) {
      const family = families.get(familyOf(key)) ?? []
      family.push({ entity, key })
      families.set(familyOf(key), family)
    }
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
    for (const asked of nameKeys([name, ...(own?.aliases ?? [])])) {
      for (const { entity, key } of families.get(familyOf(asked)) ?? []) {
        if (entity.kind !== kind || skipped.has(entity.id) || (own && entity.notSameAs?.includes(own.id)))
          continue
        if (isNicknamePair(asked, key)) reasons.set(entity.id, 'nickname')
        else if (namePrefixMatch(asked, key) && !reasons.has(entity.id)) reasons.set(entity.id, 'name-prefix')
      }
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
          confidence: Number((CONFIDENCE[reason] + (context ? EMPLOYER_SHIFT[context] : 0)).toFixed(2)),
          ...(context && { organizationContext: context }),
        }
      })
      .sort((a, b) => b.confidence - a.confidence || compareIds(a.intoId, b.intoId))
  }
}

/** Every pair of likely duplicates, once; never the user. */
export function vaultMergeSuggestions(store: VaultStore): MergeSuggestion[] {
  const candidatesOf = mergeCandidateFinder(store)
  const pairs = new Map<string, MergeSuggestion>()
  for (const { id, name, kind } of Object.values(store.entities)) {
    if (id === SELF_ID) continue
    for (const candidate of candidatesOf(name, kind, { excludeEntityId: id })) {
      if (candidate.intoId === SELF_ID) continue
      const [intoId, fromId] = [id, candidate.intoId].sort(compareIds) as [string, string]
      // both rules are symmetric, so the pair scores the same from either side
      pairs.set(`${intoId}\n${fromId}`, { ...candidate, intoId, fromId })
    }
  }
  return [...pairs.values()].sort((a, b) => compareIds(a.intoId, b.intoId) || compareIds(a.fromId, b.fromId))
}

function employerContext(store: VaultStore, id: string, reference: string[]) {
  const employers = reference.length > 0 ? employersOf(store, id) : []
  if (employers.length === 0) return undefined
  return employers.some(employer => reference.includes(employer)) ? 'same' : 'different'
}

function nameKeys(names: string[]): string[] {
  return distinctValues(names.map(normalizeNameKey))
}

function familyOf(key: string): string {
  const first = key.split(' ', 1)[0]!
  return NICKNAME_GROUPS.find(group => group.includes(first))?.[0] ?? first
}
