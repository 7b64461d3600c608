import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { isRecord } from '../../../common/values.ts'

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
  /^\s*(?:please\s+)?(?:what|who|whom|whose|when|where|why|how|which|did|does|tell|show|give|list|find|summari[sz]e|recap|explain|describe|compare|remind)\b/,
  /(?:(?:です|ます|ました|でした|の)か|(?:教えて|まとめて|要約して|調べて)(?:ください)?)。?\s*$/,
]

/**
 * Whether the user's own message gives grounds for an operation, as against a transcript that the model read.
 * A statement does when it shares a word with it. Asking about somebody is no leave to change them, so a question
 * does only when everything that would be recorded stands in the message ("Can you add Dana as CFO?").
 */
export function opMatchesUserMessage({ op: _name, ...fields }: VaultOp, message: string): boolean {
  const text = folded(message)
  const statements = text.split(SENTENCE_END).filter(sentence => !ASKING.some(form => form.test(sentence)))
  const stated = new Set(termsOf(statements.join('\n')))
  if (termsIn(fields).some(term => stated.has(term))) return true

  const written = new Set(termsOf(text))
  const recorded = termsIn(
    Object.entries(fields).flatMap(([name, value]) => (LABEL_FIELDS.has(name) ? [] : [value])),
  )
  return recorded.length > 0 && recorded.every(term => written.has(term))
}

/** Only values count, word for word: "at" would else be found in every "setAttribute". */
function termsIn(value: unknown): string[] {
  return termsOf(folded(valuesOf(value).join('\n')))
}

/** Words that say something, and pairs of Japanese characters. */
function termsOf(text: string): string[] {
  const pairs = text.matchAll(/(?=([\u3040-\u30ff\u4e00-\u9fff]{2}))/g)
  return [
    ...wordsOf(text).filter(word => word.length >= 2 && !OP_WORDS.has(word)),
    ...Array.from(pairs, ([, pair]) => pair!),
  ]
}

function valuesOf(value: unknown): unknown[] {
  return isRecord(value) || Array.isArray(value) ? Object.values(value).flatMap(valuesOf) : [value]
}

function folded(text: string): string {
  return text.normalize('NFKC').toLowerCase()
}

/** A Latin name inside a Japanese sentence is a word of its own. */
function wordsOf(text: string): string[] {
  return text.split(/[^\p{L}\p{N}]+|[\u3040-\u30ff\u4e00-\u9fff]+/u)
}
