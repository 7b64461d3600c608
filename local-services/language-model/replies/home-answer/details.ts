/** What a contact's card holds, for a question that asks for just that. */
import { escapeRegExp } from '../../../../common/values.ts'
import type { Card, Prompt } from './prompt.ts'

// X is whoever is asked about
const JOB =
  /\b(?:(?:where|who|company) does X work(?: for| at)?|what does X do|what(?:['’]s| is)? X's (?:job|job title|role|company|employer))(?: now)?\W*$/i
const DETAIL = /(?:^|\b(?:what|when|who|have|know|need|me)(?:['’]?s| is| are)? )X's (.+?)(?: is)?\W*$/i

/** "Ben Ito: phone: 0123", of everybody who may be meant. */
export function detailsAskedFor(question: string, { cards }: Prompt): string[] {
  return cards.flatMap(card => {
    const asked = withoutName(question, card)
    const wanted = plainKey(DETAIL.exec(asked)?.[1] ?? '')
    const isWanted = ([key]: string[]) => wanted && ` ${plainKey(key!)}`.endsWith(` ${wanted}`)
    const told = JOB.test(asked) ? [card.job] : card.details.filter(isWanted).map(each => each.join(': '))
    return told.filter(Boolean).map(detail => `${card.names[0]}: ${detail}`)
  })
}

/** "What's X's phone number?", also of "whats bens phone number". */
function withoutName(text: string, { names }: Card): string {
  const called = names.flatMap(name => [name, ...name.split(' ')]).map(escapeRegExp)
  const name = new RegExp(`(?<=^| )(?:${called.join('|')})(['’]s?|s)?(?= )`, 'i')
  return text.replace(name, (_, isOwner) => (isOwner ? "X's" : 'X'))
}

const plainKey = (key: string) =>
  key
    .toLowerCase()
    .replace('e-mail', 'email')
    .replace(/(?<=phone|mobile|email) (?:number|address)$/, '')
