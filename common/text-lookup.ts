/** The walk and the placeholder rule that the pages' texts and the main process's texts share. */

export type UiLanguage = 'en' | 'ja'

/** A tree of groups whose leaves are texts; a dotted key names a path through it. */
export interface TextDictionary {
  readonly [name: string]: string | TextDictionary
}

export type TextParams = Record<string, string | number | boolean>

/** Every dotted key of a dictionary, so that a misspelt one does not compile. */
export type KeysOf<Tree> = {
  [Name in keyof Tree & string]: Tree[Name] extends string ? Name : `${Name}.${KeysOf<Tree[Name]>}`
}[keyof Tree & string]

/** The text at a dotted key, or null when the path ends nowhere or on a group. */
export function findText(dictionary: TextDictionary | undefined, key: string): string | null {
  let node: string | TextDictionary | undefined = dictionary
  for (const segment of key.split('.')) {
    if (typeof node !== 'object' || !Object.hasOwn(node, segment)) return null
    node = node[segment]
  }
  return typeof node === 'string' ? node : null
}

/** An English count and its noun, unless a verb follows, which would have to change too. */
const COUNTED = /(?:\ball )?\{(\w+)\} ([A-Za-z]{2,}s|people)\b(?! (?:are|were|have|need|share|that)\b)/g

/**
 * Fills each {name} that the params hold; without params the text stays as it is, braces included. "{n} meetings"
 * becomes "1 meeting".
 */
export function interpolate(text: string, params?: TextParams): string {
  if (!params) return text
  const inNumber = text.replace(COUNTED, (counted, name: string, nouns: string) =>
    Object.hasOwn(params, name) && params[name] === 1
      ? `{${name}} ${nouns
          .replace(/^people$/, 'person')
          .replace(/(?:(?<=i)es|s)$/, '')
          .replace(/i$/, 'y')}`
      : counted,
  )
  return inNumber.replace(/\{([A-Za-z0-9_]+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(params, name) ? String(params[name]) : placeholder,
  )
}
