/** What no file system takes in a name. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
export const UNSAFE_IN_NAMES = /[\\/:*?"<>|\x00-\x1f\x7f]/g

/** File systems allow 255 bytes; a date, a number, an ending and a temporary suffix need room too. */
const MAX_TITLE_BYTES = 200

/** At most 80 characters of a title, with `replacement` for the unsafe ones. */
export function titleInFileName(title: string, replacement: string): string {
  const safe = title.replace(UNSAFE_IN_NAMES, replacement).replace(/\s+/g, ' ').trim()
  const characters = [...safe].slice(0, 80)
  while (Buffer.byteLength(characters.join('')) > MAX_TITLE_BYTES) characters.pop()
  return characters.join('').trim()
}
