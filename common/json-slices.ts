const SLICE_LENGTH = 2 ** 15

/** What JSON.stringify(value) gives, a slice at a time, for callers that let other work run in between. */
export function* jsonSlices(value: unknown): Generator<string> {
  let slice = ''
  for (const part of parts(value)) {
    slice += part
    if (slice.length < SLICE_LENGTH) continue
    yield slice
    slice = ''
  }
  if (slice) yield slice
}

/** Records come field by field, and lists item by item. */
function* parts(value: unknown): Generator<string> {
  if (Array.isArray(value)) {
    yield '['
    for (const [i, item] of [...value].entries()) yield `${i ? ',' : ''}${JSON.stringify(item) ?? 'null'}`
    yield ']'
  } else if (value && Object.getPrototypeOf(value) === Object.prototype) {
    const fields = Object.entries(value).filter(
      ([, each]) => each !== undefined && typeof each !== 'function',
    )
    yield '{'
    for (const [i, [key, each]] of fields.entries()) {
      yield `${i ? ',' : ''}${JSON.stringify(key)}:`
      yield* parts(each)
    }
    yield '}'
  } else yield JSON.stringify(value) ?? 'null'
}
