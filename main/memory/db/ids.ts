import { randomBytes } from 'node:crypto'

const CROCKFORD = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

let lastMs = -1
let lastRandom: number[] = []

/** The prefix, "_", the time and a random part. Ids of one process sort in the order in which they were made. */
export function newId(prefix: string, atMs = Date.now()): string {
  const ms = Math.max(0, Math.floor(atMs))
  if (ms === lastMs) {
    const raised = lastRandom.findLastIndex(digit => digit < 31)
    lastRandom = lastRandom.map((digit, index) => (index < raised ? digit : index === raised ? digit + 1 : 0))
  } else {
    lastRandom = [...randomBytes(16)].map(byte => byte % 32)
  }
  lastMs = ms
  const time = [...ms.toString(32).padStart(10, '0')].map(digit => Number.parseInt(digit, 32))
  return `${prefix}_${[...time, ...lastRandom].map(digit => CROCKFORD[digit]).join('')}`
}
