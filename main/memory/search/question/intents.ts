import type { ItemKind } from '../../../../common/memory/records.ts'
import type { QueryIntent } from '../../../../common/memory/search.ts'
import { tokenize } from '../../../../common/search/tokenize.ts'
import { synonymGroupOf } from './terms.ts'

const forms = (english: string, anywhere: string) => new RegExp(`\\b(?:${english})\\b|${anywhere}`, 'is')

/** The first that matches wins. */
const INTENT_FORMS: Array<[QueryIntent, RegExp]> = [
  [
    'first_time',
    forms(
      'first (?:time|discuss|talk|mention|brought)|originally|initially|when did we first|how did.*start',
      '最初に|最初の|初めて|はじめて|当初',
    ),
  ],
  [
    'change_over_time',
    forms(
      'changed?|evolved?|over time|timeline of|shift(?:ed)?|position on|stance',
      '変わった|変化|変遷|推移|立場',
    ),
  ],
  [
    'commitments',
    forms(
      'promise[sd]?|commitments?|committed|owes?|follow[- ]?ups?|action items?|still open|unfulfilled|deliver(?:ed)?|todo',
      '約束|未完了|宿題|対応事項|フォローアップ',
    ),
  ],
  [
    'objections',
    forms(
      'objections?|concerns?|push(?:ed)? back|disagree[sd]?|complain(?:ed|ts?)?|raised.*(?:issue|concern)s?',
      '反対|懸念|異論|不満|クレーム',
    ),
  ],
  ['decisions', forms('decide[ds]?|decisions?|agreed|why did we', '決定|決めた|決まった|合意')],
  [
    'price',
    forms('price|pricing|fee|cost|budget|retainer|rate|how much|yen', '[$¥]|価格|料金|費用|予算|金額|円'),
  ],
  [
    'summary',
    forms('summari[sz]e|summary|overview|everything (?:on|about)|recap', 'まとめ|要約|概要|全部|すべて'),
  ],
  [
    'quote',
    forms('exact(?:ly)?|verbatim|word for word|quote|find the conversation', '正確に|そのまま|発言を'),
  ],
  ['last_time', forms('last time|most recent(?:ly)?|latest|the other day', '前回|この前|最近|先日')],
  ['who', /^\s*whom?\b|どなた|誰/i],
]

const INTENT_WORDS: Partial<Record<QueryIntent, string[]>> = {
  commitments: ['promise', 'open'],
  objections: ['objection', 'open'],
  decisions: ['decide'],
  price: ['price'],
}

const INTENT_KINDS: Partial<Record<QueryIntent, ItemKind[]>> = {
  commitments: ['commitment'],
  objections: ['objection'],
  decisions: ['decision'],
  price: ['price'],
  change_over_time: ['price', 'status', 'fact', 'preference', 'decision'],
  summary: ['decision', 'commitment', 'open_question', 'status', 'goal', 'price', 'objection'],
}

export function classifyIntent(question: string): QueryIntent {
  const text = question.normalize('NFKC')
  return INTENT_FORMS.find(([, pattern]) => pattern.test(text))?.[0] ?? 'lookup'
}

/** Leaves out the terms that only say what kind of answer is wanted: no answer to "How did the retainer change?" says "change". */
export function withoutIntentWords(terms: readonly string[], question: string): string[] {
  const text = question.normalize('NFKC')
  const [intent, pattern] = INTENT_FORMS.find(([, form]) => form.test(text)) ?? []
  // "retainer" and "budget" are also what is asked about
  if (!pattern || intent === 'price') return [...terms]
  const wording = [...text.matchAll(new RegExp(pattern, 'gis'))].flatMap(([match]) => {
    const words = tokenize(match)
    return [words[0], words.at(-1)]
  })
  return terms.filter(term => !wording.includes(term))
}

const AUXILIARY =
  `(?:is|are|was|were|will|would|should|do|does|did|has|have|had|can|could|ist|sind|war|waren|hat|haben|hatte|wird|werden
  |soll|sollen|kann|est|sont|était|sera|a|ont|es|son|era|será|tiene|tienen)`.replace(/\s+/g, '')
const DETERMINER =
  `(?:the|our|my|your|his|her|their|its|this|that|these|those|an?|der|die|das|den|dem|des|unsere?[nmrs]?|le|la|les|notre|nos
  |el|los|las|nuestr[oa]s?)`.replace(/\s+/g, '')
const letters = String.raw`([\p{L}-]+)`
/** "What colour is the kitchen?", "How heavy is the tent?", "Was ist der Preis…", "What is the size of the tent?", "What is Priya's role?" */
const ASKED_QUALITY = [
  String.raw`\b(?:what|which|how|welche[nmrs]?|wie|quel(?:le)?s?|qué)\s+${letters}\s+${AUXILIARY}\s(?=.*\b${DETERMINER}\s)`,
  String.raw`\bwhat(?:['’]s|\s+${AUXILIARY})\s+the\s+${letters}\s+(?:of|for)\b`,
  String.raw`\bwhat(?:['’]s|\s+${AUXILIARY})\s[^?]*['’]s\s+${letters}\W*$`,
].map(pattern => new RegExp(pattern, 'iu'))

/** Leaves out the quality that is asked for: "We paint the kitchen yellow" doesn't say "colour". */
export function withoutAskedQuality(terms: readonly string[], question: string): string[] {
  const qualities = ASKED_QUALITY.flatMap(pattern =>
    tokenize(pattern.exec(question.normalize('NFKC'))?.[1] ?? ''),
  )
  return terms.filter(term => !qualities.includes(term))
}

/** "What did I promise?" asks for the intent's items, not for passages with the word. */
export function intentOnlyTerms(intent: QueryIntent, terms: readonly string[]): boolean {
  const groups = (INTENT_WORDS[intent] ?? []).map(synonymGroupOf)
  return terms.length > 0 && terms.every(term => groups.includes(synonymGroupOf(term)))
}

export function intentItemKinds(intent: QueryIntent): readonly ItemKind[] {
  return INTENT_KINDS[intent] ?? []
}
