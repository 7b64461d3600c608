import type { ModelRequest } from '../model-request.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { isQuestion, spokenLines, tellingSentences } from '../spoken-lines.ts'
import { inLanguageOf } from '../stand-in-notice.ts'
import { bestMatches } from './best-quotes.ts'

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
    const [question = ''] = user.split('\n---\n')
    const sentences = tellingSentences(spokenLines(`${system}\n${user}`))
    const answers = sentences.filter(({ text }) => !isQuestion(text))
    const fitting = bestMatches(answers, question, 3)
    const best = fitting.length > 0 ? fitting : sentences.slice(-2)
    if (best.length === 0)
      return inLanguageOf(question, 'Nothing was said about that.', 'それについての発言はありません。')
    return best.map(({ speaker, text, number }) => `- ${speaker}: ${text} [${number}]`).join('\n')
  },
}

function wantsJson({ stream, system, user }: ModelRequest): boolean {
  return !stream && /\bJSON\b/.test(`${system}\n${user}`)
}
