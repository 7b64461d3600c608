import { CJK } from '../../../common/scripts.ts'
import { capitalised } from '../../../common/values.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { spokenLines, tellingSentences, withoutEnd } from '../spoken-lines.ts'

/** The subject of the first sentence that has one. */
export const title: ReplyForm = {
  name: 'title',
  asks: ({ user }) => user.startsWith('Transcript:'),
  reply: ({ user }) => {
    const lines = spokenLines(user)
    const sentence = (tellingSentences(lines)[0] ?? lines[0])?.text ?? ''
    return subjectOf(sentence)
  },
}

export function subjectOf(sentence: string): string {
  return CJK.test(sentence) ? japaneseSubject(sentence) : englishSubject(sentence)
}

const opening =
  /^(?:(?:so|okay|ok|well|and|today|now|first|alright|everyone|all)[, ]+)*(?:(?:let's|let us|i|we|i'll|we'll|i'd|we're|this is)\b(?: (?:here|going|need|want|like|have|should|will|would|to))* (?:talk|speak|discuss|go|review|look|start|begin|plan)(?:ing)?(?: (?:about|over|through|at|with|on))? )?(?:the|a|an|our)\b ?/i
const danglingWord =
  /(?: (?:the|a|an|of|for|to|from|and|or|but|in|on|at|about|until|with|by|if|when|because|is|are|we|i|our|that))+$/i

function englishSubject(sentence: string): string {
  const subject = withoutEnd(sentence).replace(opening, '')
  return capitalised(subject.split(/\s+/).slice(0, 7).join(' ').replace(danglingWord, ''))
}

function japaneseSubject(sentence: string): string {
  const [clause = ''] = sentence.replace(/^(?:では|それでは|今日は|本日は|まず|、)+/, '').split(/[、。]/)
  const [subject = ''] = clause.split(/について|に関して|の件/)
  return subject.slice(0, 20)
}
