import { useState } from 'react'
import type { IpcResult } from '../../../bridge/contract.ts'
import type { CleanupScan } from '../../../bridge/vault.ts'
import type { MergeSuggestion } from '../../../common/identity/merge-candidates.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { dataForAccount } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { useBusy } from '../../kit/busy.ts'
import type { Notify } from '../../kit/notice.ts'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import { changeVault } from '../change-vault.ts'
import { inverseOfMerge, pairNames, sanitizeCleanupScan } from './cleanup-rules.ts'

export type Cleanup = ReturnType<typeof useCleanup>

/** The review of contacts that may not belong, or may be the same person twice. */
export function useCleanup(store: VaultStore | undefined, notify: Notify) {
  const t = useTranslate()
  const [found, setFound] = useState<CleanupScan | null>(null)
  const [checked, setChecked] = useState<ReadonlySet<string>>(new Set())
  const [chosenPair, choosePair] = useState<MergeSuggestion | null>(null)
  const [cleaning, whileCleaning] = useBusy()
  const [merging, whileMerging] = useBusy()

  const review = found && store ? sanitizeCleanupScan(found, store) : null
  const pendingPair = review?.mergeSuggestions.find(pair => pair === chosenPair)
  const checkedIds = review?.removalCandidates.map(({ id }) => id).filter(id => checked.has(id)) ?? []

  const notifyOf = (key: TextKey, shownMs = 5000) => notify({ text: t(key), shownMs })

  function notifyWithUndo(
    text: string,
    revert: () => Promise<IpcResult<VaultStore | null>> | undefined,
    undone: TextKey,
  ) {
    async function undo() {
      notify({ text, shownMs: 8000 })
      if (await changeVault(revert())) notifyOf(undone, 4000)
      else notifyOf('chat.somethingWrong')
    }
    notify({ text, shownMs: 8000, undo })
  }

  async function scan() {
    const result = await whileCleaning(dataForAccount(bridge()?.vault.cleanupScan()))
    if (!result) return notifyOf('chat.somethingWrong')
    setFound(result)
    setChecked(new Set(result.removalCandidates.map(({ id }) => id)))
    choosePair(null)
  }

  function check(id: string, on: boolean) {
    setChecked(new Set(on ? [...checkedIds, id] : checkedIds.filter(each => each !== id)))
  }

  async function removeChecked() {
    const result = await whileCleaning(changeVault(bridge()?.vault.cleanupApply(checkedIds)))
    if (!result) return notifyOf('chat.somethingWrong')
    setChecked(new Set())
    notifyWithUndo(
      t('vault.cleanedUp', { n: result.removed.length }),
      () => bridge()?.vault.undoLast(),
      'vault.undone',
    )
  }

  async function markNotDuplicate(pair: MergeSuggestion) {
    const edit = bridge()?.vault.applyEdit([{ op: 'markNotSameAs', entity: pair.intoId, other: pair.fromId }])
    if (!(await changeVault(edit))) return notifyOf('duplicates.notDuplicateFailed')
    setFound(now => now && { ...now, mergeSuggestions: now.mergeSuggestions.filter(each => each !== pair) })
    notifyOf('duplicates.markedNotDuplicate')
  }

  async function merge() {
    if (!pendingPair || !store) return
    const edit = bridge()?.vault.applyEdit([
      { op: 'mergeEntities', into: pendingPair.intoId, from: pendingPair.fromId },
    ])
    const merged = await whileMerging(changeVault(edit))
    const inverse = merged && inverseOfMerge(pendingPair, store, merged)
    if (!inverse) return notifyOf('duplicates.mergeFailed')
    choosePair(null)
    notifyWithUndo(
      t('duplicates.merged', pairNames(pendingPair, store)),
      () => bridge()?.vault.applyEdit([inverse]),
      'duplicates.mergeUndone',
    )
  }

  function close() {
    if (!merging) setFound(null)
  }

  return {
    review,
    checkedIds,
    pendingPair,
    cleaning,
    merging,
    scan,
    check,
    removeChecked,
    markNotDuplicate,
    choosePair,
    merge,
    close,
  }
}
