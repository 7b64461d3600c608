import { escapeRegExp } from '../../../common/values.ts'
import { clausesOf, phraseList, wordSet } from './phrase-list.ts'

export const EMPLOYMENT_PREDICATES = wordSet('employer role title job_title position company job')

const PAST =
  String.raw`used to|formerly|former|previously|was|were|(?<!\b(?:has|have|'ve) )worked|quit|left|retired
  |resigned|laid off|fired|last day|no longer|stayed|spent \S+ years`.replace(/\s*\n\s*/g, '')
const BETWEEN = 'at|for|from|with|by|in|as|the|a|an|my|job|be|work|working|employed'
const PAST_JAPANESE = phraseList(
  '',
  String.raw`働いてた, 働いていた, 働いてました, 働いていました, 働いてらした, 働いておりました
  勤めてた, 勤めていた, 勤めてました, 勤めていました, 勤務していた, 勤務してました, 在籍していた
  元々, もともと, 以前, 前は, 前職, 昔, 辞め, 退職, やめた, やめて, 卒業, \d年(ぐらい|くらい|ほど|間)?[働勤]`,
)

/** "I left Acme" and "I used to work at Acme", but neither "I left the bank for Acme" nor "I joined Acme when Eve left". */
export function soundsLikePastJob(quotes: readonly string[], employerOrRole: string | null): boolean {
  const name = employerOrRole?.trim().split(/\s+/, 1)[0]?.toLowerCase()
  if (!name) return false
  const past = new RegExp(String.raw`\b(?:${PAST})(?: (?:${BETWEEN}))* ${escapeRegExp(name)}`, 'i')
  return quotes.some(
    quote =>
      past.test(quote.replaceAll('’', "'")) ||
      clausesOf(quote.toLowerCase()).some(clause => clause.includes(name) && PAST_JAPANESE.test(clause)),
  )
}
