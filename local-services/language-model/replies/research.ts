import type { ReplyForm } from '../reply-forms.ts'
import { inLanguageOf, withStandInNotice } from '../stand-in-notice.ts'
import { bestMatches, quotesIn } from './best-quotes.ts'

const questionOf = (prompt: string) => /^QUESTION:\s(.*)/m.exec(prompt)?.[1] ?? ''

/** The best sentences, each as a claim. */
export const researchRead: ReplyForm = {
  name: 'researchRead',
  asks: ({ system }) => system.startsWith('You read meeting passages'),
  reply: ({ user }) => {
    const quotes = quotesIn(user)
    const best = bestMatches(quotes, questionOf(user), 5)
    const claims = (best.length > 0 ? best : quotes.slice(0, 2)).map(({ key, speaker, text }) => ({
      claim: `${speaker}: "${text}"`,
      keys: [key],
    }))
    return JSON.stringify({ claims })
  },
}

/** The best claims as a list. */
export const researchSynthesis: ReplyForm = {
  name: 'researchSynthesis',
  asks: ({ system }) => system.startsWith('You write the final answer to a research question'),
  isProse: () => true,
  reply: ({ user }) => {
    const claims = (user.match(/^- .* \[S\d+\]/gm) ?? []).map(text => ({ text }))
    const best = bestMatches(claims, questionOf(user), 6)
    const lines = (best.length > 0 ? best : claims.slice(0, 6)).map(({ text }) => text)
    return (
      lines.join('\n') ||
      inLanguageOf(
        questionOf(user),
        'What I could not find: anything about this in the searched meetings.',
        '検索した会議には、これについての発言が見つかりませんでした。',
      )
    )
  },
}

/** Searches for the question once, then quotes the best lines of earlier meetings. */
export const lookup: ReplyForm = {
  name: 'lookup',
  asks: ({ system }) => system.startsWith('You are the meeting lookup agent'),
  reply: ({ user, opening = user }) => {
    const question = questionOf(opening)
    if (user === opening) return JSON.stringify({ action: 'search', query: question })
    const found = [...user.matchAll(/^(M[1-9]\d*) .*?\[([\d:]+)\] (?:\(.*?\): \[[\d:]+\] )?([^:]+): (.+)$/gm)]
    const lines = found.map(([, ref, clock, speaker, text = '']) => ({
      text,
      line: `- ${speaker}: "${text}" [${ref} ${clock}]`,
    }))
    const answer = bestMatches(lines, question, 2)
      .map(({ line }) => line)
      .join('\n')
    return JSON.stringify({
      action: 'answer',
      answer: withStandInNotice(
        answer ||
          inLanguageOf(
            question,
            'I searched your earlier meetings for these words and found nothing.',
            'これまでの会議をこの言葉で検索しましたが、見つかりませんでした。',
          ),
      ),
    })
  },
}
