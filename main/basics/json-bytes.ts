import { setImmediate } from 'node:timers/promises'
import { jsonSlices } from '../../common/json-slices.ts'

const TURN_MS = 4

/**
 * The file that JSON.stringify(value, null, 2) gives. It is written in slices, so that a long transcript or a
 * big index never holds the main loop.
 */
export async function jsonBytes(value: object): Promise<Uint8Array> {
  const slices: Uint8Array[] = []
  let turnEnd = 0
  for (const slice of jsonSlices(value, true)) {
    slices.push(Buffer.from(slice))
    if (performance.now() < turnEnd) continue
    await setImmediate()
    turnEnd = performance.now() + TURN_MS
  }
  return Buffer.concat(slices)
}
