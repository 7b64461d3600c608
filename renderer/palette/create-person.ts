import { routeQuickInput } from '../contacts/adding/quick-input.ts'
import { normalizedTexts, normalizePaletteText, type PaletteItem } from './ranking.ts'

interface CreatePersonOption {
  kind: 'createPerson'
  name: string
  key: string
}

/** The offer to create a person, for a name that nobody known has. */
export function createPersonOption(text: string, items: readonly PaletteItem[]): CreatePersonOption | null {
  const { route, input } = routeQuickInput(text)
  if (route !== 'directPerson') return null
  const key = normalizePaletteText(input)
  const isKnown = items.some(item => {
    const { label, keywords } = normalizedTexts(item)
    return item.kind === 'person' && (label === key || keywords.includes(key))
  })
  return isKnown ? null : { kind: 'createPerson', name: input, key }
}
