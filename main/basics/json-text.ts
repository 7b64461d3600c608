import { setImmediate } from 'node:timers/promises'

const SLICE_MS = 8

/**
 * The text of JSON.stringify(value, null, 2). Its lists are written in slices, so that a long transcript or a
 * big index never holds the main loop.
 */
export async function jsonText(value: object): Promise<string> {
  if (Array.isArray(value)) return listText(value, '')
  const fields: string[] = []
  for (const [key, each] of Object.entries(value)) {
    if (each === undefined) continue
    const text = Array.isArray(each) ? await listText(each, '  ') : indented(each, '  ')
    fields.push(`  ${JSON.stringify(key)}: ${text}`)
  }
  return fields.length ? `{\n${fields.join(',\n')}\n}` : '{}'
}

async function listText(list: unknown[], indent: string): Promise<string> {
  if (list.length === 0) return '[]'
  const inner = `${indent}  `
  const items: string[] = []
  let sliceStart = performance.now()
  for (const item of list) {
    items.push(inner + indented(item, inner))
    if (performance.now() - sliceStart < SLICE_MS) continue
    await setImmediate()
    sliceStart = performance.now()
  }
  return `[\n${items.join(',\n')}\n${indent}]`
}

function indented(value: unknown, indent: string): string {
  return (JSON.stringify(value, null, 2) ?? 'null').replaceAll('\n', `\n${indent}`)
}
