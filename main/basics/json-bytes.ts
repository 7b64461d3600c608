import { setImmediate } from 'node:timers/promises'

const SLICE_MS = 4
/** Cached texts come in no time, but still have to be joined and encoded. */
const SLICE_CHARACTERS = 250_000

/**
 * The file that JSON.stringify(value, null, 2) gives. It is written in slices, so that a long transcript or a
 * big index never holds the main loop. A frozen item is taken to be constant all the way down.
 */
export async function jsonBytes(value: object): Promise<Uint8Array> {
  const slices: Uint8Array[] = []
  let texts: string[] = []
  let characters = 0
  let sliceEnd = 0
  for (const text of parts(value)) {
    if (characters > SLICE_CHARACTERS || performance.now() > sliceEnd) {
      slices.push(Buffer.from(texts.join('')))
      texts = []
      characters = 0
      await setImmediate()
      sliceEnd = performance.now() + SLICE_MS
    }
    texts.push(text)
    characters += text.length
  }
  slices.push(Buffer.from(texts.join('')))
  return Buffer.concat(slices)
}

/** Lists come item by item, also one level down, where a transcript has its lines. */
function* parts(value: object): Generator<string> {
  if (Array.isArray(value)) {
    yield* listParts(value, '')
    return
  }
  const fields = Object.entries(value).filter(([, each]) => each !== undefined)
  if (fields.length === 0) yield '{}'
  for (const [i, [key, each]] of fields.entries()) {
    yield `${i === 0 ? '{' : ','}\n  ${JSON.stringify(key)}: `
    if (Array.isArray(each)) yield* listParts(each, '  ')
    else yield indented(each, '  ')
  }
  if (fields.length > 0) yield '\n}'
}

function* listParts(list: unknown[], indent: string): Generator<string> {
  if (list.length === 0) yield '[]'
  for (const [i, item] of list.entries()) {
    yield `${i === 0 ? '[' : ','}\n${indent}  ${indented(item, `${indent}  `)}`
  }
  if (list.length > 0) yield `\n${indent}]`
}

/** The rows of a long list that is written again and again. */
const frozenTexts = new WeakMap<object, { indent: string; text: string }>()

function indented(value: unknown, indent: string): string {
  const key = typeof value === 'object' && Object.isFrozen(value) ? value : null
  const known = key && frozenTexts.get(key)
  if (known?.indent === indent) return known.text
  // replaceAll would give a chain of pieces, which every later join has to walk again
  const text = (JSON.stringify(value, null, 2) ?? 'null').split('\n').join(`\n${indent}`)
  if (key) frozenTexts.set(key, { indent, text })
  return text
}
