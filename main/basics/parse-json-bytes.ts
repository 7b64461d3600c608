import { setImmediate } from 'node:timers/promises'

const SLICE_BYTES = 2 ** 16
/** How `jsonBytes` lays out a list of records inside a record. No string can hold a raw line break. */
const LIST = { start: '[\n    {\n', itemEnd: '\n    },', end: '\n  ]' }
const PLACEHOLDER = '\u0000list'

/**
 * Parses a JSON file. One that is mostly a single list, as a transcript is, is parsed in slices with a turn of the
 * main loop between them; any other layout is parsed at once.
 */
export async function parseJsonBytes(bytes: Buffer): Promise<unknown> {
  if (bytes.length <= 4 * SLICE_BYTES) return JSON.parse(bytes.toString())
  const sliced = await parseInSlices(bytes).catch(() => null)
  if (sliced) return sliced
  const text = bytes.toString()
  await setImmediate()
  return JSON.parse(text)
}

async function parseInSlices(bytes: Buffer): Promise<object | null> {
  const middle = bytes.length >> 1
  const start = bytes.lastIndexOf(LIST.start, middle)
  const end = bytes.lastIndexOf(LIST.end)
  if (start < 0 || end < middle) return null
  const text = (from: number, to?: number) => bytes.toString('utf8', from, to)
  const record = JSON.parse(text(0, start) + JSON.stringify(PLACEHOLDER) + text(end + LIST.end.length))
  const key = Object.keys(record).find(each => record[each] === PLACEHOLDER)
  if (key === undefined) return null
  const slices: unknown[][] = []
  for (let from = start + 1; from < end; ) {
    const found = bytes.indexOf(LIST.itemEnd, from + SLICE_BYTES)
    const to = found < 0 || found > end ? end : found + LIST.itemEnd.length - 1
    slices.push(JSON.parse(`[${text(from, to)}]`))
    from = to + 1
    await setImmediate()
  }
  return { ...record, [key]: slices.flat() }
}
