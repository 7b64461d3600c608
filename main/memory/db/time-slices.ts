import { setImmediate } from 'node:timers/promises'
import { MemoryDbClosedError } from './errors.ts'
import type { MemoryDb } from './memory-db.ts'

export function yieldToEventLoop(): Promise<void> {
  return setImmediate()
}

/** For long loops: the returned function yields once `sliceMs` of work have passed, and fails if `db` was closed meanwhile. */
export function timeSlices(db: MemoryDb, sliceMs: number): () => Promise<void> {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < sliceMs) return
    await yieldToEventLoop()
    if (!db.isOpen) throw new MemoryDbClosedError()
    since = performance.now()
  }
}
