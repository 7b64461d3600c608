import { useEffect, useState } from 'react'
import { compareIds } from '../../../common/identity/entity-ids.ts'
import { type MergeSuggestion, mergeCandidateFinder } from '../../../common/identity/merge-candidates.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import { sleep } from '../../../common/timers.ts'
import { canonicalEntities } from '../model/vault-reading.ts'
import { isOfPeople } from './cleanup-rules.ts'

const SLICE_MS = 8

/** The pairs that look like duplicates, people first. Found in slices, so that the page shows and scrolls meanwhile. */
async function duplicatePairs(store: VaultStore, signal: AbortSignal): Promise<MergeSuggestion[]> {
  let pauseAt = 0
  const pause = async () => {
    await sleep(SLICE_MS)
    pauseAt = performance.now() + SLICE_MS
  }
  await pause()
  const entities = canonicalEntities(store).filter(({ id }) => id !== SELF_ID)
  const ids = new Set(entities.map(({ id }) => id))
  const candidatesOf = mergeCandidateFinder(store)
  const pairs = new Map<string, MergeSuggestion>()
  for (const { id, name, kind } of entities) {
    if (performance.now() > pauseAt) await pause()
    if (signal.aborted) break
    for (const candidate of candidatesOf(name, kind, { excludeEntityId: id })) {
      if (!ids.has(candidate.intoId)) continue
      const [intoId, fromId] = [id, candidate.intoId].sort(compareIds) as [string, string]
      // the rules are symmetric, so the pair scores the same from either side
      pairs.set(`${intoId}\n${fromId}`, { ...candidate, intoId, fromId })
    }
  }
  return [...pairs.values()].sort(
    (a, b) => Number(isOfPeople(b)) - Number(isOfPeople(a)) || b.confidence - a.confidence,
  )
}

const found = new WeakMap<VaultStore, MergeSuggestion[]>()

/** Undefined until they are found for the first time; then those of the last store, until the new ones are. */
export function useDuplicates(store: VaultStore | undefined): MergeSuggestion[] | undefined {
  const [latest, setLatest] = useState<MergeSuggestion[]>()
  useEffect(() => {
    if (!store || found.has(store)) return
    const search = new AbortController()
    void duplicatePairs(store, search.signal).then(pairs => {
      if (search.signal.aborted) return
      found.set(store, pairs)
      setLatest(pairs)
    })
    return () => search.abort()
  }, [store])
  return (store && found.get(store)) ?? latest
}
