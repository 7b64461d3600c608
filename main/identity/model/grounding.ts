import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { isRecord } from '../../../common/values.ts'

/** Sharing one of these says nothing about whom or what an operation concerns. */
const OP_WORDS = new Set(
  `op kind person org name entity subject predicate object type key value from to the and is of a an
   at in on for with by as or it be are was we me my you did do what who that this about`.split(/\s+/),
)

/**
 * Whether the user's own message gives grounds for an operation, as against a transcript that the model read.
 * Only the operation's values count, word for word: "at" would else be found in every "setAttribute".
 */
export function opMatchesUserMessage({ op: _name, ...fields }: VaultOp, message: string): boolean {
  const written = folded(valuesOf(fields).join('\n'))
  const asked = folded(message)
  const writtenWords = new Set(wordsOf(written))
  if (wordsOf(asked).some(word => word.length >= 2 && !OP_WORDS.has(word) && writtenWords.has(word)))
    return true
  const pairs = asked.matchAll(/(?=([\u3040-\u30ff\u4e00-\u9fff]{2}))/g)
  return [...pairs].some(([, pair]) => written.includes(pair!))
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
