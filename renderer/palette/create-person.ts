/*
 * Decides whether typed text can be offered as a new person, by routing the text first and then
 * comparing its key with the persons in the list.
 */
import { normalizeNameKey, searchText } from '../../common/identity/name-key.ts'
import { routeQuickInput } from '../contacts/adding/quick-input.ts'
import type { PaletteItem } from './ranking.ts'

interface CreatePersonOption {
  kind: 'createPerson'
  name: string
  key: string
}

/** The offer to create a person, for a name that nobody known has. */
export function createPersonOption(text: string, items: readonly PaletteItem[]): CreatePersonOption | null {
  const { route, input } = routeQuickInput(text)
  if (route !== 'directPerson') return null
  const key = normalizeNameKey(input)
  // Labels and keywords are compared under every spelling searchText gives, so "Joerg Mueller"
  // counts as known when "Jörg Müller" exists.
  const isKnown = items.some(
    ({ kind, label, keywords = [] }) =>
      kind === 'person' &&
      [label, ...keywords].some(name =>
        [normalizeNameKey(name), ...searchText(name).split('\n')].includes(key),
      ),
  )
  return isKnown ? null : { kind: 'createPerson', name: input, key }
}
