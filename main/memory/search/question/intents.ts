/*
 * Sorts a question into one intent by pattern and says what that intent means for the rest of a
 * search. `classifyIntent` yields the intent; the other two functions take it and look it up in
 * their own tables, where an intent without an entry gives an empty list. The order of the entries
 * in `INTENT_FORMS` decides between intents whose patterns both match.
 */
import type { ItemKind } from '../../../../common/memory/records.ts'
import type { QueryIntent } from '../../../../common/memory/search.ts'
import { synonymGroupOf } from './terms.ts'

/** The first that matches wins. */
const INTENT_FORMS: Partial<Record<QueryIntent, RegExp>> = {
  first_time:
    /\b(?:first (?:time|discuss|talk|mention|brought)|originally|initially|when did we first|how did.*start)\b|最初に|最初の|初めて|はじめて|当初/is,
  change_over_time:
    /\b(?:changed?|evolved?|over time|timeline of|shift(?:ed)?|position on|stance)\b|変わった|変化|変遷|推移|立場/is,
  commitments:
    /\b(?:promise[sd]?|commitments?|committed|owes?|follow[- ]?ups?|action items?|still open|unfulfilled|deliver(?:ed)?|todo)\b|約束|未完了|宿題|対応事項|フォローアップ/is,
  objections:
    /\b(?:objections?|concerns?|push(?:ed)? back|disagree[sd]?|complain(?:ed|ts?)?|raised.*(?:issue|concern)s?)\b|反対|懸念|異論|不満|クレーム/is,
  decisions: /\b(?:decide[ds]?|decisions?|agreed|why did we)\b|決定|決めた|決まった|合意/is,
  price:
    /\b(?:price|pricing|fee|cost|budget|retainer|rate|how much|yen)\b|[$¥]|価格|料金|費用|予算|金額|円/is,
  summary:
    /\b(?:summari[sz]e|summary|overview|everything (?:on|about)|recap)\b|まとめ|要約|概要|全部|すべて/is,
  quote: /\b(?:exact(?:ly)?|verbatim|word for word|quote|find the conversation)\b|正確に|そのまま|発言を/is,
  last_time: /\b(?:last time|most recent(?:ly)?|latest|the other day)\b|前回|この前|最近|先日/is,
  who: /^\s*whom?\b|どなた|誰/i,
}

/**
 * Each word needs a synonym group. Without one its group would be undefined, and `intentOnlyTerms`
 * would then match it with any term that has no group either.
 */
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
  const intents = Object.keys(INTENT_FORMS) as QueryIntent[]
  // Object keys keep the order in which they are written, so "When did we first discuss pricing?"
  // is first_time although the price pattern matches too.
  return intents.find(intent => INTENT_FORMS[intent]!.test(text)) ?? 'lookup'
}

/** "What did I promise?" asks for the intent's items, not for passages with the word. */
export function intentOnlyTerms(intent: QueryIntent, terms: readonly string[]): boolean {
  const groups = (INTENT_WORDS[intent] ?? []).map(synonymGroupOf)
  // No terms at all must not count as intent-only, and `every` is true of an empty list.
  return terms.length > 0 && terms.every(term => groups.includes(synonymGroupOf(term)))
}

export function intentItemKinds(intent: QueryIntent): readonly ItemKind[] {
  return INTENT_KINDS[intent] ?? []
}
