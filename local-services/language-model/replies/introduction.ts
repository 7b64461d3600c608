import type { VaultOp } from '../../../common/identity/vault-op.ts'

/** The beginning of the text that the Chat offers to new users, who fill in its blanks. */
const OPENING = /^\s*(?:Here['’]s me and my world:|自己紹介です。)\s*/
/** Its end, when nobody was listed. */
const NOBODY = /(?:People I meet with often|よく会う人々)[:：]\s*$/

const CAPITALISED = String.raw`[\p{Lu}\d](?:[^\s.,;:!?]|\.(?=\w)|(?<=\b\p{Lu}\p{Ll}?)\.)*`
/** The sentence's, not the full stop of "Booking.com", "St. Gallen" or "J.P. Morgan". */
const END = String.raw`(?=[.!]* *(?:\n|$)|(?<! (?:Dr|St|Bros)| at (?:\p{Lu}\. ?)*\p{Lu})[.!]*\. +\p{Lu})`
/** "I'm Ada, VP of Sales at Marks & Co", and nothing else in the sentence. */
const JOB = new RegExp(
  String.raw`^I(?:['’]m| am) (?:[^.,;:!?\n]|\b\p{Lu}\p{Ll}?\.)+(?<job>, (?:an? |the )?(?<role>(?:(?! at )[^.,;:!?\n])+) at (?:the )?(?<org>${CAPITALISED}(?: (?:& |of )?${CAPITALISED})*))${END}`,
  'u',
)
const JOB_JA =
  /^(?<job>(?<org>(?!フリー|アルバイト|パート|リモート|ベンチャー|スタートアップ|元|現在|以前|[今去昨来]年)(?:[一-鿿]*[ァ-ヶー\w]+[一-鿿]*(?<!企業)|株式会社[^。、で]+|[^。、でとはの]{2,}(?:[社所店院校省庁]|大学|銀行|商事|工業|産業|建設)))で(?<role>[^。、で]+)をしている)[^。、]+です。/
/** Not today's job, none, or two: "CEO of Lumo and advisor at Norvale". */
const UNCLEAR =
  /\b(?:I|ex|former(?:ly)?|previously|currently|retired|looking|working|studying|on|no)\b|\bof\b.* and .*(?:er|or|ist|ant|chair|head|partner|C.O|VP)(?: of .*)?$/i

/** The user's job, if a sentence says just that, and all the rest as a note. */
export function introductionOps(text: string): VaultOp[] {
  if (!OPENING.test(text) || /\[(?:your name|名前)\]/.test(text)) return []
  const told = text.replace(OPENING, '').replace(NOBODY, '')
  const { job = '', role = '', org = '' } = (JOB.exec(told) ?? JOB_JA.exec(told))?.groups ?? {}
  const isClear = role !== '' && !UNCLEAR.test(role) && !/\[/.test(job)
  const note = (isClear ? told.replace(job, '') : told).trim()
  return [
    ...(isClear ? [{ op: 'setProfile', profile: { role, org } } as const] : []),
    ...(note ? [{ op: 'addNote', entity: 'self', note } as const] : []),
  ]
}
