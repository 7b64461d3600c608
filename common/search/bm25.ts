/*
 * Scores documents against a query by how often its words occur, how rare they are and how long
 * each document is. The index is built once from all documents, and the ranking reads its counts
 * without changing them. Both sides pass through `tokenize`, so a query word matches only in the
 * form the index holds.
 */
import { tokenize } from './tokenize.ts'

export interface Bm25Index {
  /** For each token, the number of documents that hold it. */
  df: Map<string, number>
  docs: Array<{ id: string; tf: Map<string, number>; len: number }>
  avgLen: number
  n: number
}

const K1 = 1.4
const B = 0.75

export function buildBm25Index(documents: ReadonlyArray<{ id: string; text: string }>): Bm25Index {
  const df = new Map<string, number>()
  const docs = documents.map(({ id, text }) => {
    const tokens = tokenize(text)
    const tf = new Map<string, number>()
    for (const token of tokens) tf.set(token, (tf.get(token) ?? 0) + 1)
    // Runs over distinct tokens, so a word repeated in one document still counts once here.
    for (const token of tf.keys()) df.set(token, (df.get(token) ?? 0) + 1)
    return { id, tf, len: tokens.length }
  })
  const total = docs.reduce((sum, { len }) => sum + len, 0)
  return { df, docs, avgLen: docs.length ? total / docs.length : 0, n: docs.length }
}

/** The documents that hold a word of the query, best first. */
export function bm25Rank(index: Bm25Index, query: string, limit = 10): Array<{ id: string; score: number }> {
  const terms = [...new Set(tokenize(query))].map(term => {
    const df = index.df.get(term) ?? 0
    // The added 1 keeps this above zero even for a word in every document: with two documents, df
    // 2 gives log 1.2 and df 1 gives log 2.
    return { term, idf: Math.log(1 + (index.n - df + 0.5) / (df + 0.5)) }
  })
  return index.docs
    .map(({ id, tf, len }) => {
      // A document of average length gets K1 itself, a longer one more, which lowers its score.
      // The fallback to 1 avoids 0 / 0 when no document has tokens.
      const damping = K1 * (1 - B + (B * len) / (index.avgLen || 1))
      let score = 0
      for (const { term, idf } of terms) {
        const count = tf.get(term) ?? 0
        score += (idf * count * (K1 + 1)) / (count + damping)
      }
      return { id, score }
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, limit)
}
