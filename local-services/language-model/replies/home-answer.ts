import type { ReplyForm } from '../reply-forms.ts'
import { tellingSentences } from '../spoken-lines.ts'
import { bestMatches, type Quote, quotesIn } from './best-quotes.ts'
import { statedOps } from './contacts.ts'

const MOST_ITEMS = 5

/** Quotes the best of what it was given, with the keys. What the user states about somebody is recorded. */
export const homeAnswer: ReplyForm = {
  name: 'homeAnswer',
  asks: ({ system }) => system.startsWith('You are Tavrine Home'),
  isProse: () => true,
  reply: ({ system, user }) => {
    const ops = statedOps(user)
    if (ops.length > 0) return `Understood.\n\n\`\`\`vault-ops\n${JSON.stringify(ops)}\n\`\`\``
    const known = rememberedItems(system)
    const fitting = bestMatches(known, user, MOST_ITEMS)
    // nobody answers a question with one
    const quotes = [...quotesIn(system), ...wholeTranscripts(system)].filter(
      ({ text }) => !/[?？]$/.test(text),
    )
    const best = bestMatches(quotes, user, fitting.length > 0 ? 1 : 3)
    // a question in general words, such as "What happened this week?", fits all that was brought for it
    const items = fitting.length > 0 || best.length > 0 ? fitting : known.slice(0, MOST_ITEMS)
    const lines = [
      ...items.map(({ text, key }) => `- ${text}${key && ` [${key}]`}`),
      ...(best.length > 0 || items.length > 0 ? best : quotes.slice(0, 2)).map(
        ({ speaker, text, key }) => `- ${speaker}: "${text}"${key && ` [${key}]`}`,
      ),
    ]
    return lines.join('\n') || 'Nothing in the searched meetings covers that.'
  },
}

/** What the memory brings for the question, with the passage in which it was said. */
function rememberedItems(system: string): Array<{ text: string; key: string }> {
  const block = /^=== MEMORY ITEMS.*\n([\s\S]*?)^=== /m.exec(system)?.[1] ?? ''
  const items = block.matchAll(/^\[I\d+\] [^:]+: (.+?)(?: \([\d-]+\))? \[[^\]]*\](?: said in \[(S\d+)\])?/gm)
  return Array.from(items, ([, text = '', key = '']) => ({ text, key }))
}

/** Without the memory, the prompt holds plain transcripts and no keys. */
function wholeTranscripts(system: string): Quote[] {
  const transcripts = /^=== MEETINGS IN FULL.*\n([\s\S]*?)^=== /m.exec(system)?.[1] ?? ''
  const lines = [...transcripts.matchAll(/^(?:\[[\d:]+\] )?([^:#\n]{1,80}): (.+)$/gm)].map(
    ([, speaker = '', text = '']) => ({ number: 0, speaker, text }),
  )
  return tellingSentences(lines).map(line => ({ ...line, key: '' }))
}
