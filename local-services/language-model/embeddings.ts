import { CJK } from '../../common/scripts.ts'
/** A new way of embedding needs a new name, or its vectors would be compared with stored ones of the old. */
export const EMBEDDING_MODEL = 'tvr-words-2'
/** A prime, since the low bits of the hash are alike for similar words. */
const DIMS = 1_543

/** A text's direction by the words it holds, so that texts about the same thing lie near each other. */
export function embed(text: string): number[] {
  const vector = new Array<number>(DIMS).fill(0)
  for (const word of new Set(telltaleWords(text))) {
    const hash = hashOf(word)
    vector[hash % DIMS]! += hash & 0x10000 ? 1 : -1
  }
  const length = Math.hypot(...vector) || 1
  return vector.map(value => value / length)
}

const fillers = new Set(
  'the and for that this with you are was have has not but they from what will would about there'.split(' '),
)

/** Latin words by their first letters, so that "plan" and "plans" are one; Japanese by pairs of characters. */
export function wordsOf(text: string): string[] {
  const words =
    text
      .normalize('NFKC')
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu) ?? []
  return words.flatMap(word => {
    if (CJK.test(word)) {
      return Array.from({ length: Math.max(1, word.length - 1) }, (_, i) => word.slice(i, i + 2))
    }
    return word.length > 2 && !fillers.has(word) ? [word.slice(0, 5)] : []
  })
}

/** What any talk is full of, whatever it is about. */
const commonWords = new Set(
  `about after again all also any anything ask asked because been before being but call calls can could day days did
  discuss does doing done each even every first get give going gonna good got had has have her here him his how into
  its just kind know last let like little lot make maybe mean meeting mention might month more most much must need
  never not now off okay one only other our out over own people please point probably quite really right said same say
  says see she should some something sort still summarize sure take talk tell than that their them then there these
  they thing think this those though time told too two use very wanna want was way week well were what when where which
  who whom whose why will with would yeah year yes yet you your
  です ます した して から まで ので ない いう こと もの ある いる これ それ あれ この その ため よう んで すね はい って`
    .split(/\s+/)
    .flatMap(wordsOf),
)

/** The words that tell what a text is about. */
export const telltaleWords = (text: string) => wordsOf(text).filter(word => !commonWords.has(word))

/** FNV-1a */
function hashOf(word: string): number {
  let hash = 0x811c9dc5
  for (let i = 0; i < word.length; i++) hash = Math.imul(hash ^ word.charCodeAt(i), 0x01000193) >>> 0
  return hash
}
