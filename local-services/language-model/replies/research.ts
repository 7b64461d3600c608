/*
 * Plays the steps of a research over past meetings: plan, read, synthesis, and a separate lookup
 * agent. The first three read the question from the prompt with the same rules as the home answer,
 * so they agree on its people, days and kind. They share no state; what a step needs from earlier
 * ones has to stand in its prompt.
 */
import type { ReplyForm } from '../reply-forms.ts'
import { inLanguageOf, withStandInNotice } from '../stand-in-notice.ts'
import { bestMatches } from './best-quotes.ts'
import { fitting, lineOf } from './home-answer/answer.ts'
import { readPrompt } from './home-answer/prompt.ts'
import { readQuestion } from './home-answer/question.ts'

const MOST_LINES = 6

/**
 * The `\s` also takes a line break, so the question may stand on the line below its heading.
 */
const questionOf = (prompt: string) => /^QUESTION:\s(.*)/m.exec(prompt)?.[1] ?? ''

const questionIn = (prompt: string) => readQuestion(questionOf(prompt), readPrompt(prompt))

/** The days and people that the question names, and whether it is for promises. */
export const researchPlan: ReplyForm = {
  name: 'researchPlan',
  asks: ({ system }) => system.startsWith('You plan a search'),
  reply: ({ user }) => {
    const { kind, by, to, with: either, days } = questionIn(user)
    // The first entry of `days` holds the usual reading of the time, and its first range is used.
    // For a question about any time `days` is empty, `time` is undefined and the JSON leaves it
    // out.
    const [[time] = []] = days
    const intent = kind === 'commitment' ? 'commitments' : undefined
    return JSON.stringify({ entities: [...by, ...to, ...either], time, intent })
  },
}

/** What fits the question, each as a claim. */
export const researchRead: ReplyForm = {
  name: 'researchRead',
  asks: ({ system }) => system.startsWith('You read meeting passages'),
  reply: ({ user }) => {
    const claims = fitting(questionIn(user), readPrompt(user), true).map(({ speaker, text, passage }) => ({
      claim: `${speaker}: "${text}"`,
      keys: [passage?.key],
    }))
    return JSON.stringify({ claims })
  },
}

/**
 * The promises that the memory has, else the claims. About one matter each part that was read has some, so only the best
 * count.
 */
export const researchSynthesis: ReplyForm = {
  name: 'researchSynthesis',
  asks: ({ system }) => system.startsWith('You write the final answer to a research question'),
  isProse: () => true,
  reply: ({ user }) => {
    const question = questionIn(user)
    const prompt = readPrompt(user)
    const promises = question.kind === 'commitment' ? fitting(question, prompt) : []
    const claims = (user.match(/^- .* \[S\d+\]/gm) ?? []).map(text => ({ text }))
    // claims name their sources, and words that no promise has
    const isList =
      question.matter.length === 0 && (question.names.length === 0 || promises.length > claims.length)
    // A question without matter or names gets the promises as a list. If it names somebody, 2
    // promises against 3 claims are not enough, and the claims answer. With matter, promises are
    // used just when there are no claims.
    if (promises.length > 0 && (isList || claims.length === 0))
      return promises.map(each => lineOf(each, prompt.today)).join('\n')
    const best = bestMatches(claims, questionOf(user), MOST_LINES)
    // With these intents completeness counts, so all claims are given instead of the best few.
    const isListed = /^INTENT: (?:commitments|decisions|summary)/m.test(user)
    const lines = best.length > 0 && !isListed ? best : claims
    return (
      lines.map(({ text }) => text).join('\n') ||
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
    // On the first turn `user` is the opening message itself, or `opening` is absent and defaults
    // to it. Any later message is taken as the search's result and answered, so there is no second
    // search.
    if (user === opening) return JSON.stringify({ action: 'search', query: question })
    // "M2 Budget [12:30] Ana: We cut it" becomes `- Ana: "We cut it" [M2 12:30]`. If a bracketed
    // part with a second time follows the first, the first time is cited.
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
