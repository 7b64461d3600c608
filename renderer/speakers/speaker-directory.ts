/*
 * Builds the list of people that a speaker's name may mean and searches it. The hook joins the
 * vault with the remembered voices into one list, and the search narrows that list to what the
 * user has typed. Both drop doubles by the normalized name, where the first one wins, so the order
 * in which the list is put together decides who is kept.
 */
import { useMemo } from 'react'
import type { VoiceprintSummary } from '../../bridge/voiceprint.ts'
import { normalizeNameKey, searchKey, searchText } from '../../common/identity/name-key.ts'
import { resolveEntityId } from '../../common/identity/resolve-entity.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { useBridgeQuery } from '../bridge/query.ts'
import { useVault } from '../store/vault.ts'

export interface PersonSuggestion {
  name: string
  aliases: readonly string[]
}

const MOST_SUGGESTIONS = 8

/** Everybody whose name or alias holds the text, in the order of the directory. */
export function matchPeople(people: readonly PersonSuggestion[], query: string): PersonSuggestion[] {
  // An empty query is held by every text, so it gives the first eight of the directory.
  const wanted = searchKey(query)
  const matching = people.filter(({ name, aliases }) =>
    [name, ...aliases].some(each => searchText(each).includes(wanted)),
  )
  // Doubles go before the cut, otherwise they would use up places among the eight.
  return eachOnce(matching).slice(0, MOST_SUGGESTIONS)
}

/** The user first, then the people they know, then voices that are remembered under a name only. */
export function directoryPeople(
  store: VaultStore | null,
  voices: readonly Pick<VoiceprintSummary, 'name' | 'entityId'>[],
): PersonSuggestion[] {
  const people = Object.values(store?.entities ?? {}).filter(({ kind }) => kind === 'person')
  const ownName = store?.profile?.name?.trim() ?? ''
  const known = people.map(({ name, aliases }) => ({ name, aliases: aliases ?? [] }))
  // A voice linked to a known person takes over that person's name and aliases. A voice called
  // "D." with the entity of Dan Oduya so becomes a second "Dan Oduya", which is dropped below.
  const heard = voices.map(({ name, entityId }) => {
    const id = store && entityId && resolveEntityId(store, entityId, 'person')
    const person = id ? store.entities[id] : undefined
    return { name: person?.name ?? name, aliases: person?.aliases ?? [] }
  })
  // The user's own name is only an alias of "Me", so an entity or voice with that name is left
  // out.
  return eachOnce([
    { name: 'Me', aliases: ownName ? [ownName] : [] },
    ...[...known.toSorted(byName), ...heard.toSorted(byName)].filter(
      ({ name }) => normalizeNameKey(name) !== normalizeNameKey(ownName),
    ),
  ])
}

interface SpeakerDirectory {
  people: PersonSuggestion[]
  /** Null until it is loaded, and where nothing remembers people. */
  store: VaultStore | null
}

/** Whom a speaker's name may mean. */
export function useSpeakerDirectory(): SpeakerDirectory {
  const store = useVault().data ?? null
  const voices = useBridgeQuery(['voiceprint', 'list'], ({ voiceprint }) => voiceprint.list()).data
  // The fallback list is made inside the memo: made outside, it would be a new dependency at each
  // render until the voices are loaded.
  return useMemo(() => ({ store, people: directoryPeople(store, voices ?? []) }), [store, voices])
}

function eachOnce(people: readonly PersonSuggestion[]): PersonSuggestion[] {
  const seen = new Set<string>()
  return people.filter(({ name }) => {
    const key = normalizeNameKey(name)
    // The set returns itself from add, which counts as true, so a key passes once. Blank names
    // never pass.
    return key !== '' && !seen.has(key) && seen.add(key)
  })
}

function byName(a: PersonSuggestion, b: PersonSuggestion): number {
  return a.name.localeCompare(b.name)
}
