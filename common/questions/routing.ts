/*
 * Decides from the wording of a question, in English or Japanese, how much material an answer
 * should draw on. Each exported question check first normalizes the text and then tests it against
 * lists of patterns, most of them together with the time phrase found in it. The suggestion of
 * research runs the routing twice, and the check for meeting history builds on that suggestion.
 * Nothing is kept between calls; the current time is a parameter, so that a result can be
 * reproduced.
 */
import { parseTimePhrase } from './time-phrases.ts'

/** The wordings that tell what a question is about. They are tested on its NFKC form. */

const researchCuePatterns = [
  /\b(first time|first (?:discuss|talk|mention|brought up)|originally|initially|when did we first)\b/i,
  /\b(everything (?:on|about)|all (?:the )?(?:history|meetings|times)|full history|summari[sz]e everything|reconstruct)\b/i,
  /\bhow (?:has|have|did) .{1,40} (?:change|changed|evolve|evolved|shift|shifted)\b/i,
  /\b(position|stance|view) on .{1,40} (?:change|changed|evolve)/i,
  /\b(promised?|promises|commitments?|owe us|unfulfilled|haven'?t (?:delivered|fulfilled)|still open)\b/i,
  /\b(objections?|push(?:ed)? back|concerns? (?:has|have|did) .{1,30} raised|raised about)\b/i,
  /\b(find the (?:exact )?conversation|exact(?:ly)? (?:what|when)|word for word|verbatim)\b/i,
  /\b(compare|contradict|inconsisten)/i,
  /最初に|最初の|初めて話|はじめて話|当初/,
  /全部|すべて|全て|まとめて|総まとめ|経緯/,
  /変わった|変化|変遷|どう変/,
  /約束|未完了|守られていない|果たしていない/,
  /反対意見|反対して|懸念を|異論/,
  /正確に|そのままの言葉|発言を探/,
  /比較|矛盾/,
]

/**
 * A match adds earlier passages to a question that would be fast; it also keeps a present cue from
 * holding back research.
 */
const historyCuePatterns = [
  /\b(last time|last meeting|previous(?:ly)?|the other day|before|earlier (?:meeting|call)|months? ago|weeks? ago|at some point|in the past|ever)\b/i,
  /\b(didn'?t|did|has|have) .{1,30} (?:mention|say|bring up|talk about|raise|disagree)/i,
  /\bwhat did .{1,30} say\b/i,
  /\b(why did we|when did we|what did we (?:agree|decide))\b/i,
  /前回|この前|この間|先日|以前|前に|過去|ヶ月前|か月前|週間前|って言って|と言ってい|言ってなかった|なぜ.{0,10}(?:にした|決めた|移した)/,
  /関心|興味/,
]

const presentCuePatterns = [
  /\b(right now|just (?:said|now)|currently|at the moment|in this (?:meeting|call)|so far|today)\b/i,
  /今|さっき|この会議|このミーティング|これまでの話/,
]

/** Details that a quick search of old meetings tends to miss. */
const oldDetailPatterns = [
  /\b(say|said|agree|agreed|decide|decided|promise|price|pricing|fee)\b/i,
  /言|合意|決め|約束|価格|料金/,
]

/** An earlier time, or somebody's background. */
const meetingHistoryPatterns = [
  /\b(last (?:time|meeting|call|week|month|quarter|year)|previous(?:ly)?|the other day|earlier (?:meetings?|calls?)|other meetings?|past meetings?|(?:days?|weeks?|months?|years?) ago|in the past|at some point|before (?:this|today))\b/i,
  /\b(who (?:is|are|was|were)|what do (?:i|we) know|tell me about|background (?:on|of)|relationship|how do (?:i|we) know|remind me|history (?:with|of)|worked (?:with|together)|works? (?:at|for)|(?:his|her|their) (?:role|title|company|job))\b/i,
  /前回|この前|この間|先日|以前|過去|ヶ月前|か月前|週間前|他の(?:会議|ミーティング)|前の(?:会議|ミーティング)|誰|について(?:教えて|知って)|経歴|関係|どんな人|役職|勤め/,
]

/**
 * The g flag lets replace remove every occurrence. It also makes test() remember its position, so
 * this pattern doesn't belong in a list for matchesAny. Longer wordings come first, so that
 * "要点をまとめて" goes as a whole.
 */
const recapPattern = /要点を?まとめて|まとめて|総まとめ|要約(?:して?)?|summari[sz]e|recap/gi

const presentMomentPatterns = [
  /\b(so far|this (call|meeting)|right now|at the moment|currently|just (said|asked|mentioned|now)|what should i (say|ask)|what (is|are) (he|she|they) (saying|talking about))\b/i,
  /ここまで|今の(話|会議|発言)|この(会議|通話|打ち合わせ)|今(何|なに)|さっき|何て言えば|何を聞けば/,
]

/**
 * Wider than the history cues, since here a single word such as "again" or "changed" is enough to
 * rule out the present moment.
 */
const pastCuePatterns = [
  /\b(before|last|previous(ly)?|earlier|again|already|ever|same as|changed?|differ(ent)?|other (call|meeting)s?|past)\b/i,
  /前回|以前|前に|この前|この間|先日|過去|他の(会議|ミーティング)|同じ|変わ/,
]

/** From what the chat already has; with some passages of earlier meetings; or worth a research task. */
type QuestionRoute = 'fast' | 'fast_with_history' | 'research'

/**
 * Compared with the age of the start of the range, and exactly 14 doesn't count: "last week"
 * starts 14 days back and so isn't old.
 */
const OLD_AFTER_DAYS = 14

/**
 * NFKC turns full-width letters and digits into plain ones, so "３日前" matches like "3日前".
 */
const normalized = (question: string) => question.normalize('NFKC').trim()
const now = () => new Date().toISOString()

export function routeQuestion(question: string, nowIso = now()): QuestionRoute {
  const text = normalized(question)
  const time = parseTimePhrase(text, nowIso)
  const old = (time.ageDays ?? 0) > OLD_AFTER_DAYS
  const history = time.lastTime || matchesAny(historyCuePatterns, text)
  // Tested before the age, so a research wording leads to research even without any time in the
  // question.
  if (matchesAny(researchCuePatterns, text)) {
    // "Compare what was said so far" can be answered from the present meeting. An old date or a
    // history cue beside it cancels that exception.
    return matchesAny(presentCuePatterns, text) && !old && !history ? 'fast' : 'research'
  }
  if (old) return matchesAny(oldDetailPatterns, text) ? 'research' : 'fast_with_history'
  return history ? 'fast_with_history' : 'fast'
}

/** A question that routes to research only because it asks for a summary doesn't count. */
export function shouldSuggestResearch(question: string, nowIso = now()): boolean {
  const text = normalized(question)
  // The question must route to research both as written and without its recap words. "まとめて" leaves
  // nothing and fails; "Summarize everything about the launch" still has "everything about" and
  // passes.
  return [text, text.replace(recapPattern, ' ')].every(form => routeQuestion(form, nowIso) === 'research')
}

export function needsMeetingHistory(question: string, nowIso = now()): boolean {
  const text = normalized(question)
  if (matchesAny(meetingHistoryPatterns, text) || shouldSuggestResearch(text, nowIso)) return true
  const time = parseTimePhrase(text, nowIso)
  // "today" has age 0 and needs no history, "yesterday" has age 1 and does. A question without a
  // range counts as 0, so only lastTime can decide there.
  return time.lastTime || (time.ageDays ?? 0) >= 1
}

export function isPresentMomentQuestion(question: string): boolean {
  const text = normalized(question)
  // A past cue wins over a present one: "Has the price changed so far?" matches both lists and
  // gives false.
  return matchesAny(presentMomentPatterns, text) && !matchesAny(pastCuePatterns, text)
}

/**
 * The patterns need to be without the g and y flags, because test() would otherwise start from
 * where the previous call stopped. An empty list gives false.
 */
export function matchesAny(patterns: readonly RegExp[], text: string): boolean {
  return patterns.some(pattern => pattern.test(text))
}
