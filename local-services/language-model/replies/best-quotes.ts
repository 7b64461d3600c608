import { telltaleWords, wordsOf } from '../embeddings.ts'
import { spokenLines, tellingSentences } from '../spoken-lines.ts'

export interface Quote {
  /** The key of the passage or note. */
  key: string
  speaker: string
  text: string
}

const DATA_BLOCK = /<data kind="(transcript|note)" id="([^"]*)">\n([\s\S]*?)\n<\/data>/g

/** The sentences of all passages and notes in a prompt. */
export function quotesIn(prompt: string): Quote[] {
  return [...prompt.matchAll(DATA_BLOCK)].flatMap(([, kind, key = '', text = '']) => {
    const lines =
      kind === 'note'
        ? text.split('\n').map(line => ({ number: 0, speaker: 'Your note', text: line }))
        : spokenLines(text)
    return tellingSentences(lines).map(({ speaker, text }) => ({
      key,
      speaker: speaker.replace(/ \(the user\)$/, ''),
      text,
    }))
  })
}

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
