const words = (text: string) => text.trim().split(/\s+/)

export const STOP_WORDS = new Set(
  words(`
    the a an and or but of to in on at for from by with about as is are was were be been being do does did done
    have has had what which who whom whose when where why how that this these those it its we us our you your i
    me my he him his she her they them their say said says tell told ask asked mention mentioned talk talked
    discuss discussed think thought anything something everything any some all there here then than so if not no
    yes can could would should will just also very really ever again still yet last time first original
    originally exactly meeting meetings call calls months month weeks week days day ago year years now didn point
    please summarize summary whats
    after before during while until since between towards toward into onto over under through without within because
    although though however whether either neither both each every few more most much many other another such only own
    same too might must shall
    について ついて つい いて ですか すか でし した しま ます まし たか って ていま てい いま こと もの ての とは
    には のは では から まで けど だっ った たの 何を 何が 何で なに どう どの 誰が いつ さん 前回 最初`),
)

/** A pair of characters that is Japanese grammar, or half of it: all hiragana, or a word's edge and a particle or ending. */
export const JAPANESE_GRAMMAR = /^[ぁ-ん何誰]+$|[はがをにのとでへやもかてっしすさ]/
/** 引っ越し, 貸し出し: between two characters, these kana belong to the word. */
export const JAPANESE_COMPOUND = /\p{Script=Han}(?:[っし]\p{Script=Han}+)+し?/gu

export const GENERIC_VERBS = words(`
  meet met meets meeting plan plans planned planning agree agreed decide decided want wanted need needed happen
  happened go went get got make made know knew come came give gave take took do doing talk talked work worked
  choose chose chosen pick picked select selected suggest suggested propose proposed recommend recommended explain
  explained describe described conclude concluded respond responded`)

/** A word that stands in two groups belongs to the later one. */
export const SYNONYM_GROUPS = [
  'price pricing fee retainer cost rate budget pay 料金 価格 費用 予算 金額',
  'promise commit commitment pledge 約束',
  'objection concern disagree pushback complaint worry 反対 懸念 不満',
  'decide decision agree agreement settle 決定 合意',
  'partnership partner alliance 提携 パートナー',
  'report reporting dashboard レポート',
  'contract agreement term sheet sign signing signed legal 契約 署名 締結',
  'deadline due cutoff 期限 締切 締め切り',
  'open outstanding pending unresolved issue 未解決 保留 未決',
  'discount promotion 割引',
  'expansion expand launch 展開 拡大',
].map(words)

/** A deadline that is stated without the word: "by Friday", "月末まで". */
export const DEADLINE_PATTERN = new RegExp(
  [
    String.raw`(?<![a-z0-9])(?:by|before|until|no later than)\s+(?:the\s+)?(?:end\s+of\s+)?`,
    '(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec|monday|tuesday|wednesday|thursday|friday',
    String.raw`|next\s+(?:week|month)|\d{1,2}(?:st|nd|rd|th)?(?![a-z0-9]))`,
    String.raw`|(?:\d{1,2}月\d{1,2}日|月末|来週|今週)まで`,
  ].join(''),
)
