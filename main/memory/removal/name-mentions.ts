import { containsName } from '../search/names/name-in-text.ts'

/** As a whole word. A name of one word must match in case too, or deleting "Will" would erase every promise. */
export function mentionsName(text: string, name: string): boolean {
  return /\s/.test(name) ? containsName(text.toLowerCase(), name.toLowerCase()) : containsName(text, name)
}
