/*
 * Counts pairs of similar people in short slices of work with sleeps between them, and gives the
 * number to React. The hook starts a count for each store it hasn't counted yet, and remembers the
 * result per store object. Until a new count is done, the previous number stays.
 */
import { useEffect, useState } from 'react'
import { mergeCandidateFinder } from '../../../common/identity/merge-candidates.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import { sleep } from '../../../common/timers.ts'
import { canonicalEntities } from '../model/vault-reading.ts'

const SLICE_MS = 8

/** The pairs of people that look like duplicates. Counted in slices, so that the list shows and scrolls meanwhile. */
async function countLocalDuplicatePairs(store: VaultStore, signal?: AbortSignal): Promise<number> {
  let pauseAt = 0
  const pause = async () => {
    await sleep(SLICE_MS)
    pauseAt = performance.now() + SLICE_MS
  }
  await pause()
  const people = canonicalEntities(store).filter(({ id, kind }) => kind === 'person' && id !== SELF_ID)
  const ids = new Set(people.map(({ id }) => id))
  const candidatesOf = mergeCandidateFinder(store)
  // Sorting the ids makes both directions one entry: b found from a and a found from b both give
  // "a\nb", counted once.
  const pairs = new Set<string>()
  for (const { id, name } of people) {
    if (performance.now() > pauseAt) await pause()
    if (signal?.aborted) break
    for (const { intoId } of candidatesOf(name, 'person', { excludeEntityId: id })) {
      if (intoId !== id && ids.has(intoId)) pairs.add([id, intoId].sort().join('\n'))
    }
  }
  return pairs.size
}

const lastCounts = new WeakMap<VaultStore, number>()

export function useDuplicateCount(store: VaultStore): number {
  const [count, setCount] = useState(0)
  useEffect(() => {
    if (lastCounts.has(store)) return
    const counting = new AbortController()
    void countLocalDuplicatePairs(store, counting.signal).then(pairs => {
      // An aborted count stops midway, so its partial number must not be remembered.
      if (counting.signal.aborted) return
      lastCounts.set(store, pairs)
      setCount(pairs)
    })
    return () => counting.abort()
  }, [store])
  return lastCounts.get(store) ?? count
}
