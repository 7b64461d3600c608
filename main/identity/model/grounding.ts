import { resolveEntity } from '../../../common/identity/entities.ts'
import type { VaultOp, VaultOpOf } from '../../../common/identity/vault-op.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import { CJK } from '../../../common/scripts.ts'
import { lightStem } from '../../../common/search/full-text.ts'
import { isRecord, withoutInvisible } from '../../../common/values.ts'

/** Sharing one of these says nothing about whom or what an operation concerns. */
const OP_WORDS = new Set(
  `op kind person org name entity subject predicate object type key value from to the and is of a an
   at in on for with by as or it be are was we me my you did do what who that this about`.split(/\s+/),
)

/** Fields that a model words itself, whatever the user wrote. */
const LABEL_FIELDS = new Set(['op', 'kind', 'key', 'type', 'predicate'])

const SENTENCE_END = /(?<=[.!?])\s+|(?<=[。\n])|(?<=[!?])(?=[^\p{ASCII}])/u
const ASKING = [
  /\?\s*$/,
  /^\s*(?:please\s+)?(?:what(?!\s+(?:i|we)\b[^?]*$)|who|whom|whose|when(?=\s+(?:is|are|was|were|will|would|can|could|should|do|does|did|has|have|had)\b)|where|why|how|which|did|does|tell|show|give|list|find|summari[sz]e|recap|explain|describe|compare|remind)\b/,
  /(?:(?:です|ます|ました|でした|の)か|(?:教えて|まとめて|要約して|調べて)(?:ください)?)。?\s*$/,
]

const REQUESTS = [
  /(?:\b(?:can|could|would|will)\s+(?:you|we|i)\s+(?:\w+\s+){0,2}?|\bplease\s+|^\s*)(?:add|change|correct|enter|fix|keep|log|make|mark|note|put|record|register|remember|rename|save|set|store|update|write)\b/,
  /(?:記録|登録|更新|変更|変え|にして|保存|追加|修正|訂正|直し|メモ|覚えて|残して|書い)[^。?]*(?:もらえ|くれ|いただ|頂|くださ|下さ|お願い|ほしい|欲しい|でき|おけ)/,
]

/** Fields that refer to a contact, who may have more names than the user wrote. */
const REFERENCE_FIELDS = new Set(['entity', 'subject', 'from', 'to', 'name'])

export interface MessageContext {
  store: VaultStore
  /** The turns before the message: "She is COO now." */
  earlier: string
  /** The transcripts and notes that the model read. What stands only there was not said by the user. */
  material: string
}

/**
 * Whether the user's own message gives grounds for an operation, as against a transcript that the model read.
 * A statement does when it shares a word with it. Asking about somebody is no leave to change them, so a question
 * does only when everything that would be recorded stands in the message, and unless it asks for a record ("Can you
 * add Dana as CFO?"), also as what.
 */
export function opMatchesUserMessage(
  op: VaultOp,
  message: string,
  { store, earlier, material }: MessageContext,
): boolean {
  if (op.op === 'renameEntity') return isNewNameWritten(op, folded(message), store)
  const { op: _name, ...fields } = op
  const text = folded(message)
  const written = new Set(termsOf(text))
  const spokenOf = new Set([...written, ...termsOf(folded(earlier))])
  const recorded = Object.entries(fields).filter(([name]) => name !== 'kind')
  const read = folded(material)
  const initials = wordsOf(text)
    .map(word => word[0] ?? '')
    .join('')
  // "chief financial officer" may be recorded as "CFO"
  const isUnsaid = (term: string) => !spokenOf.has(term) && !(term.length <= 4 && initials.includes(term))
  const isOnlyRead = (name: string, value: unknown) => {
    const terms = termsIn(value)
    const unsaid = terms.filter(isUnsaid)
    if (unsaid.length === 0) return false
    const isCopied = !REFERENCE_FIELDS.has(name) && unsaid.length > terms.length / 2
    return (
      (unsaid.length === terms.length && terms.every(term => read.includes(term))) ||
      (isCopied && read.includes(folded(String(value)).trim()))
    )
  }
  if (
    recorded.some(
      ([name, value]) => !LABEL_FIELDS.has(name) && valuesOf(value).some(each => isOnlyRead(name, each)),
    )
  )
    return false

  const stated = new Set(termsOf(statementsOf(text)))
  if (termsIn(fields).some(term => stated.has(term))) return true

  const isWritten = (terms: string[]) => terms.every(term => written.has(term))
  const isMeant = (reference: string) => {
    const known = resolveEntity(store, reference)
    const names = known ? [known.name, ...known.aliases] : []
    return known?.id === SELF_ID || termsIn(names).some(term => spokenOf.has(term))
  }
  const asksToRecord = REQUESTS.some(form => form.test(text))
  return (
    recorded.some(([, value]) => termsIn(value).some(term => written.has(term))) &&
    recorded.every(
      ([name, value]) =>
        (asksToRecord && LABEL_FIELDS.has(name)) ||
        isWritten(termsIn(value)) ||
        (REFERENCE_FIELDS.has(name) && typeof value === 'string' && isMeant(value)),
    )
  )
}

/** The user need not repeat the words that stay, nor the given name that follows in 林花子, who is 森花子. */
function isNewNameWritten({ entity, name }: VaultOpOf<'renameEntity'>, message: string, store: VaultStore) {
  const text = REQUESTS.some(form => form.test(message)) ? message : statementsOf(message)
  const wordsOf = (value: string): string[] =>
    folded(value).match(/[一-鿿ぁ-ヿ々]+|[^\P{L}一-鿿ぁ-ヿ々]+/gu) ?? []
  const known = resolveEntity(store, entity)?.name ?? ''
  const former = wordsOf(`${entity} ${known}`)
  const isWritten = (word: string) => {
    if (!CJK.test(word)) return wordsOf(text).includes(word)
    const isGivenNameKept = /^[一-鿿々]{3,}$/.test(word) && former.at(-1)?.endsWith(word.slice(-2))
    return text.includes(isGivenNameKept ? word.slice(0, -2) : word)
  }
  const added = wordsOf(name).filter(word => !former.includes(word))
  // "It's McRae, with a capital R"
  const isRespelled = known !== name && `${wordsOf(known)}` === `${wordsOf(name)}` && text.trim() !== ''
  return added.length > 0 ? added.every(isWritten) : isRespelled
}

const statementsOf = (text: string) =>
  text
    .split(SENTENCE_END)
    .filter(sentence => !ASKING.some(form => form.test(sentence)))
    .join('\n')

/** Only values count, word for word: "at" would else be found in every "setAttribute". */
function termsIn(value: unknown): string[] {
  return termsOf(folded(valuesOf(value).join('\n')))
}

/** Words that say something, and pairs of Japanese characters. */
function termsOf(text: string): string[] {
  const pairs = text.matchAll(/(?=([\u3005-\u3007\u3040-\u30ff\u4e00-\u9fff]{2}))/g)
  return [
    ...wordsOf(text)
      .filter(word => word.length >= 2 && !OP_WORDS.has(word))
      .map(lightStem),
    ...Array.from(pairs, ([, pair]) => pair!),
  ]
}

function valuesOf(value: unknown): unknown[] {
  return isRecord(value) || Array.isArray(value) ? Object.values(value).flatMap(valuesOf) : [value]
}

function folded(text: string): string {
  return withoutInvisible(text).normalize('NFKC').toLowerCase()
}

/** A Latin name inside a Japanese sentence is a word of its own. */
function wordsOf(text: string): string[] {
  return text.split(/[^\p{L}\p{N}]+|[\u3005-\u3007\u3040-\u30ff\u4e00-\u9fff]+/u)
}
