import type { ModelRequest } from '../model-request.ts'
import { promised, requested } from '../promises.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { isQuestion, spokenLines, tellingSentences } from '../spoken-lines.ts'
import { inLanguageOf } from '../stand-in-notice.ts'
import { bestMatches } from './best-quotes.ts'

/** Not about one matter, as in "the Aurora task" or "promise about the roof": its words find the lines. */
const ASKS_TASKS =
  /^(?!.*\babout\b).*\b(?:promise[ds]?|tasks|to-?dos?|(?:have|need) to do(?! with)|action items?|next steps?)\b|(?:私|自分).*(?:約束|タスク|やること)|次のステップ/is

/**
 * For every request without a form of its own: the lines that share most words with the question, each with its
 * number; the newest ones when none does. Whoever asks for promises, tasks or next steps gets those, too, and whoever
 * wants JSON an empty object, which says "nothing found".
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
    const tasks = ASKS_TASKS.test(question)
      ? sentences.filter(({ text }) => promised(text).length > 0 || requested(text).length > 0)
      : []
    const found = [...bestMatches(answers, question, 3), ...tasks]
    const fitting = [...Map.groupBy(found, ({ text }) => text).values()].map(([first]) => first!)
    const best = fitting.length > 0 ? fitting : sentences.slice(-2)
    if (best.length === 0)
      return inLanguageOf(question, 'Nothing was said about that.', 'それについての発言はありません。')
    return best.map(({ speaker, text, number }) => `- ${speaker}: ${text} [${number}]`).join('\n')
  },
}

function wantsJson({ stream, system, user }: ModelRequest): boolean {
  return !stream && /\bJSON\b/.test(`${system}\n${user}`)
}
