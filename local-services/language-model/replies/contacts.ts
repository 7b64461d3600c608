import { HONORIFICS } from '../../../common/identity/name-key.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { bestMatches } from './best-quotes.ts'

const NAME = String.raw`\p{Lu}[\p{L}'’-]*(?: \p{Lu}[\p{L}'’-]*){0,2}`
/** Makes a question of what stands before it. */
const TAG = String.raw`, (?:(?:or )?(?:is|was|are|do|does|did)(?:n['’]t)? (?:he|she|they|it|that)(?: \w+)?|right|correct|yes|no)`
/** Where somebody is or what they do just now, but not "marketing lead" or "on the design team". */
const JUST_NOW = [
  String.raw`(?:at|on|in (?:an?|the|hospital|meetings))\b(?!.* (?:team|department|board|staff|role) at )`,
  String.raw`(?:away|stuck|delayed|out|off|here|there|sick|ill|busy|having|giving|doing)\b`,
  String.raw`(?:meeting|visiting|seeing) (?:\p{Lu}\p{Ll}+|friends|clients|customers)\b`,
  String.raw`(?:back|home|late|(?!(?:leading|heading|managing|running) the )[a-z]+ing) (?:at|on|in|from|for|with|an?|the|his|her|their|late|out|today)\b`,
].join('|')
const EMPLOYMENT = new RegExp(
  String.raw`^(?!.*${TAG}[.!]?$)(?<name>${NAME}) (?:(?:is (?!not |no longer |(?:(?:now|still|just|currently|already|also) )?(?:${JUST_NOW}))(?:now )?|runs (?!every |[^,]* of ))(?:the |an? )?(?<role>[\p{L} ]{2,40}?) (?<preposition>at|of)|works (?:at|for)) (?<org>${NAME})(?:, [^?]+)?[.!]?$`,
  'u',
)

/** After these titles "of" names a firm, but not after "the wife", "head" or "a friend of the CEO". */
const HEAD_OF_FIRM =
  /^(?!.* of ).*\b(?:C[A-Z]{1,2}O|chief executive|chief .+ officer|managing director|chair(?:wo)?man|(?<!vice )president|(?:co)?founder|(?<!product )owner)$/i
/** "Very good at Maths", and who only comes there. */
const NO_JOB =
  /\bformer\b|\b(?:good|great|better|best|bad|(?<!of )(?:guest|customer|client|patient|speaker|visitor|regular))$/i

/** 「佐藤さんは、新しい顧客のみどり商事の営業部長です」. After other words than 新しい顧客 and 新規取引先 it may be no firm. */
const EMPLOYMENT_JA = new RegExp(
  String.raw`^(?<name>[^\sぁ-ん、。]+(?: [^\sぁ-ん、。]+)?)(?:${HONORIFICS})は、?(?:新しい|新規)(?:顧客|取引先)の(?<org>[^、。の]+)(?<!${HONORIFICS}|[部課室]|[支本][社店]|の(?:システム|サイト|アプリ|案件|銀行|病院|大学|学校|大手|[同御弊]社)|(?<!株式|有限|合同)会社|プロジェクト|工場|チーム|担当)の(?!元|前|次期)(?<role>[^、。の]*(?:長|役員?|主任|[専常]務|代表|社員|マネー?ジャー|リーダー|ディレクター|エンジニア|デザイナー))です。?$`,
  'u',
)

/** What sentences like "Dana Whitlock is the CFO at Norvale." and "Omar works at Lumo." state. */
export function statedOps(text: string): VaultOp[] {
  return text.split(/(?<=[.!?])\s+|(?<=。)|\n/).flatMap((sentence): VaultOp[] => {
    const said = sentence.trim()
    const {
      name,
      role = '',
      preposition,
      org,
    } = (EMPLOYMENT.exec(said) ?? EMPLOYMENT_JA.exec(said))?.groups ?? {}
    if (!name || !org || /^(?:Who|What|Which|He|She|It|This|That)\b/.test(name)) return []
    if (NO_JOB.test(role) || (preposition === 'of' && !HEAD_OF_FIRM.test(role))) return []
    return [
      { op: 'upsertEntity', kind: 'org', name: org },
      { op: 'upsertEntity', kind: 'person', name },
      ...(role ? [{ op: 'setAttribute', entity: name, key: 'role', value: role } as const] : []),
      { op: 'setAttribute', entity: name, key: 'org', value: org },
    ]
  })
}

/** For a note what it states; for a meeting its named participants. */
export const contactOps: ReplyForm = {
  name: 'contactOps',
  asks: ({ user }) => user === 'Extract the operations now.',
  reply: ({ system }) => {
    const note = /^NOTE \(verbatim.*:\n([\s\S]*)/m.exec(system)?.[1]
    if (note) return JSON.stringify(statedOps(note))
    const names = /^MEETING: .* \(participants: (.*)\)$/m.exec(system)?.[1]?.split(', ') ?? []
    return JSON.stringify(names.map(name => ({ op: 'upsertEntity', kind: 'person', name })))
  },
}

/** Entries whose name says that they were made for a trial. */
export const contactRemovals: ReplyForm = {
  name: 'contactRemovals',
  asks: ({ user }) => user === 'Return the removals now.',
  reply: ({ system }) => {
    const names = [...system.matchAll(/^- (.+?) \((?:person|org|project|tool)\)/gm)].map(
      ([, name = '']) => name,
    )
    const remove = names
      .filter(name => /\b(?:test|demo|example|doe)\b/i.test(name))
      .map(name => ({ name, reason: 'Looks like test data' }))
    return JSON.stringify({ remove })
  },
}

/** The meetings whose title or summary shares words with the question. */
export const meetingSelection: ReplyForm = {
  name: 'meetingSelection',
  asks: ({ user }) => user === 'Return the JSON array of relevant meeting ids now.',
  reply: ({ system }) => {
    const meetings = [...system.matchAll(/^\[(\d+)\] (.*(?:\n {4}.*)?)/gm)].map(([, id, text = '']) => ({
      id: Number(id),
      text,
    }))
    const question = /^Question: ([\s\S]*?)\n\n/m.exec(system)?.[1] ?? ''
    return JSON.stringify(bestMatches(meetings, question, 8).map(({ id }) => id))
  },
}
