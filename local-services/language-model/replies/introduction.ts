import type { VaultOp } from '../../../common/identity/vault-op.ts'

/** The beginning of the text that the Chat offers to new users, who fill in its blanks. */
const OPENING = /^\s*(?:Here['’]s me and my world:|自己紹介です。)\s*/
const BLANK = /\[(?:(?:what )?your [^\]]*|会社名|役職|名前|事業内容)\]/
/** Its end, when nobody was listed. */
const NOBODY = /(?:People I meet with often|よく会う人々)[:：]\s*$/

const WORD = String.raw`[\p{Lu}\p{N}](?:[^\s.,;:!?]|\.(?=\p{L}))*`
/** "I'm Ada, VP of Sales at Marks & Co", if the sentence ends there. */
const JOB = new RegExp(
  String.raw`^I(?:['’]m| am) (?<name>\p{Lu}[^.,;:!?\n]*)(?<job>, (?:an? |the )?(?<role>(?:(?! at )[^.,;:!?\n])+) at (?:the )?(?<org>${WORD}(?:(?: &| of| the| de)* ${WORD})*))(?=[.!]?(?:\s*$|\n| (?:We|I|My|Our|People)\b))`,
  'u',
)
const JOB_JA =
  /^(?<job>(?<org>(?!現在|以前|元|[今去昨来]年)(?!.*から)[^。、でとはの]+)で(?<role>[^。、で]+)をしている)(?<name>[^。、]+)です。/
/** "Sales manager", "VP" or "head", and what may follow. */
const POST =
  /^(?:(?!(?:of|for|the) )[\w&-]+ ){0,3}?(?:\w+(?:er|or|ist|yst|ant|[^m]ent|ian|ect|ary)|head|lead|chief|chair|partner|[ES]?VP|C.O|nurse|intern|pilot|coach|clerk)(?= of | for | and |$)|(?:[長役員者師士官授手]|主任|代表|担当|秘書|[ャナタダ]ー|ニア|タント)$/i
/** No job, none of today, or two: "CEO of Lumo and advisor at Norvale". */
const UNCLEAR =
  /\b(?:I|who|no|not|never|once|was|be|on|works?|working|looking|previous(?:ly)?|former(?:ly)?|ex|retired|unemployed|laid|incoming|future|next)\b|\b(?:patient|customer|client|visitor)$|\bof\b.*\band\b.*(?:\bof\b|(?:er|or|ist|ant|chair|head|member|partner|C.O|VP)$)/i
/** Where or how people work, and no firm. */
const NO_FIRM_JA =
  /^[ぁ-ん一-鿿]+$(?<!..[社会所店院校省庁]|.大学|.銀行|.商事|.工業|.産業|.建設)|企業$|^(?:フリーランス|リモート|パート|アルバイト|スタートアップ|ベンチャー)$/

/** The user's job, and the rest as a note: also the name, if it is new. Who else is listed is left to the note. */
export function introductionOps(text: string, system: string): VaultOp[] {
  if (!OPENING.test(text) || BLANK.test(text)) return []
  const told = text.replace(OPENING, '')
  const found = JOB.exec(told) ?? JOB_JA.exec(told)
  const { name, job = '', role = '', org = '' } = found?.groups ?? {}
  const isClear = found !== null && POST.test(role) && !UNCLEAR.test(role) && !NO_FIRM_JA.test(org)
  const recorded = !isClear ? '' : system.includes(`Name: ${name}`) ? found[0] : job
  const note = told.replace(recorded, '').replace(NOBODY, '').replace(/^[.!]/, '').trim()
  return [
    ...(isClear ? [{ op: 'setProfile', profile: { role, org } } as const] : []),
    ...(note ? [{ op: 'addNote', entity: 'self', note } as const] : []),
  ]
}
