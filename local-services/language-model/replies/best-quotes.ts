import { telltaleWords, wordsOf } from '../embeddings.ts'

/** Those that share most words with the question, each text once. A word counts less the more of them hold it. */
export function bestMatches<T extends { text: string }>(
  candidates: readonly T[],
  question: string,
  most: number,
): T[] {
  const asked = new Set(telltaleWords(question))
  const distinct = [...Map.groupBy(candidates, ({ text }) => text).values()].map(([first]) => first!)
  const shared = distinct.map(({ text }) => [...new Set(wordsOf(text))].filter(word => asked.has(word)))
  const holders = Map.groupBy(shared.flat(), word => word)
  return distinct
    .map((candidate, i) => ({
      candidate,
      score: shared[i]!.reduce(
        (sum, word) => sum + Math.log(1 + distinct.length / holders.get(word)!.length),
        0,
      ),
    }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, most)
    .map(({ candidate }) => candidate)
}
