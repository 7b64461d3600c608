import { wordsOf } from '../embeddings.ts'
import type { ModelRequest } from '../model-request.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { spokenLines, tellingSentences } from '../spoken-lines.ts'

/**
 * For every request without a form of its own: the lines that share most words with the question, each with its
 * number; the newest ones when none does. Whoever wants JSON gets an empty object, which says "nothing found".
 */
export const general: ReplyForm = {
  name: 'general',
  asks: () => true,
  isProse: request => !wantsJson(request),
  reply: request => {
    if (wantsJson(request)) return '{}'
    const { system, user } = request
    const asked = new Set(wordsOf(user.split('\n---\n')[0] ?? ''))
    const sentences = tellingSentences(spokenLines(`${system}\n${user}`))
    const ranked = sentences
      .map(sentence => ({
        ...sentence,
        shared: wordsOf(sentence.text).filter(word => asked.has(word)).length,
      }))
      .filter(({ shared }) => shared > 0)
      .sort((a, b) => b.shared - a.shared)
    const best = ranked.length ? ranked.slice(0, 3) : sentences.slice(-2)
    if (best.length === 0) return 'Nothing was said about that.'
    return best.map(({ speaker, text, number }) => `- ${speaker}: ${text} [${number}]`).join('\n')
  },
}

function wantsJson({ stream, system, user }: ModelRequest): boolean {
  return !stream && /\bJSON\b/.test(`${system}\n${user}`)
}
