/*
 * Shortens a name to its words' first characters: two, or one when JAPANESE matches.
 */
import { JAPANESE } from './scripts.ts'
export function initialsOf(name: string): string {
  const firsts = name.split(/\s+/).flatMap(word => [...word].slice(0, 1))
  if (firsts.length === 0) return '?'
  return JAPANESE.test(name) ? (firsts[0] ?? '') : firsts.slice(0, 2).join('').toUpperCase()
}
