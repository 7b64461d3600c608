import type { VaultOp } from '../../../common/identity/vault-op.ts'

/** The beginning of the text that the Chat offers to new users, who fill in its blanks. */
const OPENING = /^\s*(?:Here['’]s me and my world:|自己紹介です。)\s*/
/** Its end, when nobody was listed. */
const NOBODY = /(?:People I meet with often|よく会う人々)[:：]\s*$/

const WORD = String.raw`(?:[\p{Lu}\p{N}](?:[^\s.,;:!?]|\.(?=\p{L}))*|\p{Lu}\p{Ll}?\.)`
/** "I'm Ada, VP of Sales at Marks & Co", with nothing else in the sentence. */
const JOB = new RegExp(
  String.raw`^I(?:['’]m| am) (?=\p{Lu})(?:[^.,;:!?\n]|\b\p{Lu}\p{Ll}?\.)+(?<job>, (?:an? |the )?(?<role>(?:(?! at )[^.,;:!?\n])+) at (?:the )?(?<org>${WORD}(?:(?: &| of| the| de)* ${WORD})*))(?=[.!]?(?:\s*$|\n| (?:We|I|My|Our|People)\b))`,
  'u',
)
const JOB_JA =
  /^(?<job>(?<org>(?!現在|以前|.*から|フリー|リモート|アルバイト|スタート|ベンチャー)(?:(?:株式会社)?[ァ-ヶA-Za-z0-9][^ぁ-ん。、]*(?<!企業)|[^。、でとはの]+(?:[^の][社所店院校庁]|大学|銀行|商事|工業|建設)))で(?<role>[^。、で]+)をしている)[^。、]+です。/
/** "Sales manager", "VP" or "head", and what may follow. */
const POST =
  /^(?:(?!(?:of|for|the|to) )\S+ ){0,3}?\S*(?:er|or|ist|yst|ant|[^m]ent|ian|ect|ary|eon|head|lead|chief|chair|VP|C.O|nurse|intern|pilot|coach|clerk)(?= of | for | and | & |$)|(?:[長役員者師士官授手]|主任|代表|担当|秘書|[ャナタダ]ー|ニア|タント)$/i
/** None of today, or two: "CEO of Lumo and advisor at Norvale". */
const UNCLEAR =
  /\b(?:I|who|no|not|be|once|former|previously|ex|incoming|future|next|retired|looking|working|on|customer|client|patient)\b|\bof\b.* and .*(?:er|or|ant|C.O)$/i

/** The user's job, if the text says just that, and all the rest as a note. */
export function introductionOps(text: string): VaultOp[] {
  if (!OPENING.test(text) || /\[(?:your name|名前)\]/.test(text)) return []
  const told = text.replace(OPENING, '').replace(NOBODY, '')
  const { job = '', role = '', org = '' } = (JOB.exec(told) ?? JOB_JA.exec(told))?.groups ?? {}
  const isClear = POST.test(role) && !UNCLEAR.test(role)
  const note = (isClear ? told.replace(job, '') : told).trim()
  return [
    ...(isClear ? [{ op: 'setProfile', profile: { role, org } } as const] : []),
    ...(note ? [{ op: 'addNote', entity: 'self', note } as const] : []),
  ]
}
