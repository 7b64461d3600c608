const SLICE_LENGTH = 2 ** 15

/**
 * What JSON.stringify(value) gives, or for a file that people may read JSON.stringify(value, null, 2). It comes a slice
 * at a time, for callers that let other work run in between.
 */
export function* jsonSlices(value: unknown, isIndented = false): Generator<string> {
  let slice = ''
  for (const part of parts(value, isIndented ? '\n' : '')) {
    slice += part
    if (slice.length < SLICE_LENGTH) continue
    yield slice
    slice = ''
  }
  if (slice) yield slice
}

/** Records come field by field, and lists item by item, each after a line break unless that is empty. */
function* parts(value: unknown, lineBreak: string): Generator<string> {
  const inner = lineBreak && `${lineBreak}  `
  if (Array.isArray(value) && value.length > 0) {
    for (const [i, item] of [...value].entries()) yield `${i ? ',' : '['}${inner}${whole(item, inner)}`
    yield `${lineBreak}]`
  } else if (value && Object.getPrototypeOf(value) === Object.prototype) {
    const fields = Object.entries(value).filter(
      ([, each]) => each !== undefined && typeof each !== 'function',
    )
    yield '{'
    for (const [i, [key, each]] of fields.entries()) {
      yield `${i ? ',' : ''}${inner}${JSON.stringify(key)}:${lineBreak && ' '}`
      yield* parts(each, inner)
    }
    yield fields.length > 0 ? `${lineBreak}}` : '}'
  } else yield whole(value, lineBreak)
}

/** The rows of a long list that is written again and again; a frozen one is constant all the way down. */
const frozenTexts = new WeakMap<object, { lineBreak: string; text: string }>()

function whole(value: unknown, lineBreak: string): string {
  if (!lineBreak) return JSON.stringify(value) ?? 'null'
  const known = frozenTexts.get(value as object)
  if (known?.lineBreak === lineBreak) return known.text
  // replaceAll would give a chain of pieces, which every later join has to walk again
  const text = (JSON.stringify(value, null, 2) ?? 'null').split('\n').join(lineBreak)
  if (typeof value === 'object' && value && Object.isFrozen(value))
    frozenTexts.set(value, { lineBreak, text })
  return text
}
