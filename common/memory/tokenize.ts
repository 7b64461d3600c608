/** Kana and ideographs, as the inside of a character class. */
export const CJK_TOKEN_CHARS = '\\u3040-\\u30ff\\u3400-\\u9fff\\uf900-\\ufaff'

const CJK = new RegExp(`[${CJK_TOKEN_CHARS}]`)
const EVERY_CJK = new RegExp(CJK, 'g')

/** Words of two characters or more; Japanese and Chinese, written without blanks, as overlapping pairs. */
export function tokenize(text: string): string[] {
  const tokens: string[] = []
  for (const piece of text.toLowerCase().split(/[^\p{L}\p{N}]+/u)) {
    const characters = piece.match(EVERY_CJK)
    if (!characters) {
      if (piece.length >= 2) tokens.push(piece)
      continue
    }
    for (const run of piece.split(CJK)) if (run.length >= 2) tokens.push(run)
    if (characters.length === 1) tokens.push(characters[0])
    for (let index = 1; index < characters.length; index++)
      tokens.push(characters[index - 1]! + characters[index]!)
  }
  return tokens
}
