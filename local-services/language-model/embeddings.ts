const DIMS = 256

/** A text's direction by the words it holds, so that texts about the same thing lie near each other. */
export function embed(text: string): number[] {
  const vector = new Array<number>(DIMS).fill(0)
  for (const word of wordsOf(text)) {
    const hash = hashOf(word)
    vector[hash % DIMS]! += hash & 0x10000 ? 1 : -1
  }
  const length = Math.hypot(...vector) || 1
  return vector.map(value => value / length)
}

const fillers = new Set(
  'the and for that this with you are was have has not but they from what will would about there'.split(' '),
)

/** Latin words by their first letters, so that "plan" and "plans" are one; Japanese by pairs of characters. */
export function wordsOf(text: string): string[] {
  const words =
    text
      .normalize('NFKC')
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu) ?? []
  return words.flatMap(word => {
    if (/[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/.test(word)) {
      return Array.from({ length: Math.max(1, word.length - 1) }, (_, i) => word.slice(i, i + 2))
    }
    return word.length > 2 && !fillers.has(word) ? [word.slice(0, 5)] : []
  })
}

/** FNV-1a */
function hashOf(word: string): number {
  let hash = 0x811c9dc5
  for (let i = 0; i < word.length; i++) hash = Math.imul(hash ^ word.charCodeAt(i), 0x01000193) >>> 0
  return hash
}
