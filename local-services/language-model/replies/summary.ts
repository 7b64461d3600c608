/*
 * Turns a transcript into a Markdown summary with an overview, decisions and action items. Telling
 * sentences are split by `isDecision`, so none appears in both lists, and the rest are searched
 * for promises, then for requests. Empty sections are left out, heading included.
 */
import { CJK } from '../../../common/scripts.ts'
import { capitalised } from '../../../common/values.ts'
import { isDecision, promised, requested } from '../promises.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { type SpokenLine, spokenLines, tellingSentences, withoutEnd } from '../spoken-lines.ts'
import { informative, oftenMentioned } from './title.ts'

/** What comes back most, else the first sentences, as the overview; decisions and tasks by the words that mark them. */
export const summary: ReplyForm = {
  name: 'summary',
  asks: ({ user }) => user.startsWith('Here is the transcript to summarize:'),
  isProse: () => true,
  reply: ({ user }) => {
    const lines = spokenLines(user)
    const sentences = tellingSentences(lines)
    // From "Me (Ana)" in the list of speakers it takes "Ana", so that the user's own tasks show a
    // name as owner.
    const selfName = /^Speakers: .*\bMe \(([^)]+)\)/m.exec(user)?.[1] ?? 'Me'
    const subjects = oftenMentioned(sentences)
    // A single pair of words says too little for an overview, so it takes two or more. Otherwise
    // two sentences are quoted, from the raw lines if no sentence is telling.
    const overview =
      subjects.length > 1
        ? [`Often mentioned: ${subjects.slice(0, 5).join(', ')}.`]
        : (sentences.length ? informative(sentences) : lines).slice(0, 2).map(({ text }) => asSentence(text))
    const decisions = sentences.filter(({ text }) => isDecision(text))
    const others = sentences.filter(({ text }) => !isDecision(text))
    return [
      `# Meeting Summary\n\n## TL;DR\n${overview.join(CJK.test(overview[0] ?? '') ? '' : ' ')}`,
      section('Key Decisions', decisions.map(decisionLine)),
      section(
        'Action Items',
        others.flatMap(other => taskLines(other, selfName)),
      ),
    ]
      .filter(Boolean)
      .join('\n\n')
  },
}

/** Recognised speech may lack its full stops. */
function asSentence(text: string): string {
  const isEnded = /[.!?…。！？]["'”’」)）]*$/.test(text)
  return capitalised(isEnded ? text : `${text}${CJK.test(text) ? '。' : '.'}`)
}

/**
 * English fills the first group and Japanese the second, hence `when[1] ?? when[2]` below. It must
 * not get a `g` flag, as `exec` would then go on from its last match in the next text.
 */
const due =
  / ?\b(?:by|before|until) ((?:the )?(?:end of (?:the )?|next )?(?:today|tomorrow|tonight|noon|week|month|(?:mon|tues|wednes|thurs|fri|satur|sun)day))\b|(今日|明日|明後日|今週|来週|今月|(?:(?:今|来|再来)週の?)?[月火水木金土日]曜日?)(?:中|まで)に?/i

function section(heading: string, lines: string[]): string {
  return lines.length ? `## ${heading}\n${lines.slice(0, 12).join('\n')}` : ''
}

function decisionLine({ text }: SpokenLine): string {
  // The lookahead keeps the connecting word: "We drop the app because it is slow" gives a bold "We
  // drop the app", then "because it is slow". What follows a second such word is left out.
  const [decision = '', reason] = withoutEnd(text).split(/,? (?=because |since |so that )/)
  return `- **${capitalised(decision)}**${reason ? ` ${reason}` : ''}`
}

function taskLines({ speaker, text }: SpokenLine, selfName: string): string[] {
  const said = withoutEnd(text)
  const promises = promised(text)
  const deeds = promises.length ? promises : requested(text)
  return deeds.map(deed => {
    // The deed's own deadline comes first. The whole sentence is asked just for a single deed,
    // since with two it would not be clear which one the day belongs to.
    const when = due.exec(deed) ?? (deeds.length > 1 ? null : due.exec(said))
    return [
      `- [ ] **${capitalised(deed.replace(due, '').trim())}**`,
      // a Japanese task is the whole sentence
      ...(deed === said ? [] : [said]),
      // a task asked of somebody has no owner until they take it
      ...(promises.length ? [`Owner: ${speaker === 'Me' ? selfName : speaker}`] : []),
      ...(when ? [`Due: ${when[1] ?? when[2]}`] : []),
    ].join(' — ')
  })
}
