import { clausesOf, phraseList } from './phrase-list.ts'

const DELIVERY_PATTERN = phraseList(
  String.raw`sent, send(ing)? (it|them|this|that) (over|now), shared, delivered, received, got (it|them|the|your)
  here (is|are), here['’]s, attached, uploaded, submitted, handed( it| them)? over, done, finished, completed
  wrapped up, launched, went (out|live), (is|are) (live|up|ready|done|out), published, signed, paid, transferred
  thanks?( you)? for (the|sending|sharing|your), thank you for, exactly what (i|we) (needed|wanted)
  look(s|ed)? (great|good|perfect), loved? (it|the), works? (great|well|perfectly)
  (the new|your) \w+ (is|was|looks?|works?)`,
  `送りました, 送った, 送付しました, 送信しました, 共有しました, 共有した, 届きました, 届いた, 届いてい?ます
  受け取りました, 受け取った, いただきました, 頂きました, 拝見しました, 確認しました, 提出しました, 納品しました
  完了しました, 完了です, 終わりました, 済みです, 済ませました, 対応しました, 公開しました, アップしました
  リリースしました, ありがとうございました`,
)

const NOT = "(n['’]t|nt| not)"
const NOT_ARRIVED_JA = 'まだ届いて, 届いていません, 届いていない, 未着, まだ受け取って, まだもらって'

const NOT_DELIVERED_PATTERN = phraseList(
  `never (got|received|saw), not( yet)?( been)? (received|arrived|delivered|sent|seen|shared|done)
  has${NOT}( yet)? (arrived|come|been), have${NOT} (received|got|gotten|seen|sent), still (waiting|missing)
  did${NOT} (get|receive|send), (will|going to|gonna) send`,
  `${NOT_ARRIVED_JA}, 送ります, 送る予定`,
)

/** Somebody chases a promise. */
export const NOT_RECEIVED_PATTERN = phraseList(
  `never (got|received|saw|heard back), not( yet)?( been)? (received|arrived|delivered|sent|seen|shared)
  has${NOT}( yet)? (arrived|come|been (sent|delivered|shared)), have${NOT} (received|got|gotten|seen)
  still (waiting|missing|no|has${NOT}), did${NOT} (get|receive), overdue, was due`,
  `${NOT_ARRIVED_JA}, まだいただいて, 遅れて`,
)

const STATUS_PHRASE_PATTERN = phraseList(
  String.raw`active, ongoing, on track, on hold, paused, stalled, blocked, delayed, cancell?ed, closed, completed?
  done, finished, launched, live, signed, extended, renewed, negotiat\w*, maintenance, won, lost, ended, started
  kick(ed)? ?off, in progress, approved, rejected, pending, planning, pilot(ing)?, stable`,
  '進行中, 順調, 保留, 中止, 停止, 完了, 終了, 締結, 契約済, 交渉中, 延長, 開始, 遅延, 保守, 運用中, 承認, 検討中, 計画中, 安定',
)

/** The quotes say that it is still to come. A delivery that no listed phrase tells of may be one all the same. */
export function deniesDelivery(lines: readonly string[]): boolean {
  const clauses = lines.flatMap(clausesOf)
  const denied = clauses.filter(clause => NOT_DELIVERED_PATTERN.test(clause))
  return (
    denied.length > 0 && !clauses.some(clause => DELIVERY_PATTERN.test(clause) && !denied.includes(clause))
  )
}

export function isStatusPhrase(text: string): boolean {
  return text.trim().length <= 40 && STATUS_PHRASE_PATTERN.test(text)
}

/** Models copy the subject "self" into the statement, where the user's name belongs. */
export function replaceSelfWord(statement: string, selfName: string | null): string {
  const name = selfName?.trim() || 'The user'
  return statement.replace(/(?:^[Ss][Ee][Ll][Ff]|\bSelf)\b(?!-|['’](?!s\b))/g, () => name)
}
