import type { ReplyForm } from '../reply-forms.ts'
import { tellingSentences } from '../spoken-lines.ts'
import { bestMatches, type Quote, quotesIn } from './best-quotes.ts'
import { statedOps } from './contacts.ts'

/** Quotes the best of what it was given, with the keys. What the user states about somebody is recorded. */
export const homeAnswer: ReplyForm = {
  name: 'homeAnswer',
  asks: ({ system }) => system.startsWith('You are Tavrine Home'),
  isProse: () => true,
  reply: ({ system, user }) => {
    const ops = statedOps(user)
    if (ops.length > 0) return `Understood.\n\n\`\`\`vault-ops\n${JSON.stringify(ops)}\n\`\`\``
    const quotes = quotesIn(system)
    const best = bestMatches([...quotes, ...wholeTranscripts(system)], user, 3)
    const lines = (best.length > 0 ? best : quotes.slice(0, 2)).map(
      ({ speaker, text, key }) => `- ${speaker}: "${text}"${key && ` [${key}]`}`,
    )
    return lines.join('\n') || 'Nothing in the searched meetings covers that.'
  },
}

/** Without the memory, the prompt holds plain transcripts and no keys. */
function wholeTranscripts(system: string): Quote[] {
  const transcripts = /^=== MEETINGS IN FULL.*\n([\s\S]*?)^=== /m.exec(system)?.[1] ?? ''
  const lines = [...transcripts.matchAll(/^(?:\[[\d:]+\] )?([^:#\n]{1,80}): (.+)$/gm)].map(
    ([, speaker = '', text = '']) => ({ number: 0, speaker, text }),
  )
  return tellingSentences(lines).map(line => ({ ...line, key: '' }))
}
