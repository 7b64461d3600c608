/*
 * Answers questions during a meeting and proposes what to ask next, both by rules on the prompt's
 * text. The first form lets `general` quote from the transcript and, if a lookup is offered and
 * wanted, puts an announcement and the lookup marker after that answer. The second reads the
 * newest telling line and returns JSON.
 */
import { lookupMarker } from '../../../common/answers/lookup-marker.ts'
import { needsMeetingHistory } from '../../../common/questions/routing.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { tellingSentences } from '../spoken-lines.ts'
import { inLanguageOf } from '../stand-in-notice.ts'
import { general } from './general.ts'
import { subjectOf } from './title.ts'

/** Quotes the best lines, and asks for a lookup when the prompt offers one and the question looks back. */
export const meetingChat: ReplyForm = {
  name: 'meeting-chat',
  isProse: () => true,
  asks: ({ system }) => system.includes("You are Tavrine's meeting assistant."),
  reply: request => {
    const { system, user } = request
    // only this meeting's lines have numbers to cite
    const answer = general.reply({ ...request, system: system.slice(system.indexOf('TRANSCRIPT (numbered')) })
    if (!system.includes(lookupMarker) || !needsMeetingHistory(user)) return answer
    // Takes the first line that begins with a key like "[H2]", dash or not. Without one, `touched`
    // is undefined and just the announcement follows the answer.
    const key = /^(?:- )?(\[H\d+\]) /m.exec(system)?.[1]
    const touched =
      key &&
      inLanguageOf(
        user,
        `An earlier meeting touches on it ${key}. `,
        `以前の会議でも話題になっています ${key}。`,
      )
    const looking = inLanguageOf(
      user,
      'I am looking into your past meetings.',
      'これまでの会議を調べています。',
    )
    return `${answer}\n${touched ?? ''}${looking}\n${lookupMarker}`
  },
}

/** Offers to ask about the last thing that was said. */
export const suggestions: ReplyForm = {
  name: 'suggestions',
  asks: ({ user }) => user === 'Suggest what I could say or ask next.',
  reply: ({ system }) => {
    // These lines carry no numbers, so their position serves as one: "(2m 5s ago) Ana: We ship it"
    // becomes number 0 if it comes first.
    const lines = Array.from(
      system.matchAll(/^\([\dms ]+ ago\) ([^:]+): (.+)$/gm),
      ([, speaker, text], number) => ({
        number,
        speaker: speaker!,
        text: text!,
      }),
    )
    const last = tellingSentences(lines).at(-1)
    const subject = last && subjectOf(last.text)
    // The language follows the subject, since the user's message is always the same English
    // sentence.
    const question =
      subject &&
      inLanguageOf(subject, `Can you say more about “${subject}”?`, `${subject}について詳しく教えてください`)
    return JSON.stringify({ moment: subject ?? 'small talk', suggestions: question ? [question] : [] })
  },
}
