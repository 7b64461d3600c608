/*
 * Turns a seed into a repeatable stream of numbers from 0 up to but not including 1.
 */
import { createHash } from 'node:crypto'

export function seededRandom(seed: number): () => number {
  let drawn = 0
  return () => createHash('sha1').update(`${seed}/${drawn++}`).digest().readUInt32BE() / 2 ** 32
}
