/*
 * Holds the state behind two lists, likely duplicates and entries proposed for removal, together
 * with the actions on them. The lists are never edited after a change. They are filtered on each
 * render against the current store, so an entry that was merged or removed drops out once the new
 * store arrives, and comes back if an undo restores it. Actions that change the vault end in a
 * notice that carries its own undo.
 */
import { useState } from 'react'
import type { IpcResult } from '../../../bridge/contract.ts'
import type { RemovalCandidate } from '../../../bridge/vault.ts'
import type { MergeSuggestion } from '../../../common/identity/merge-candidates.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { dataForAccount } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { useBusy } from '../../kit/busy.ts'
import type { Notify } from '../../kit/notice.ts'
import { MemoryApi } from '../../memory/client/api.ts'
import { reloadVault } from '../../store/vault.ts'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import { changeVault } from '../change-vault.ts'
import { pairNames, textsFor } from './cleanup-rules.ts'
import { useDuplicates } from './duplicates.ts'

export type Cleanup = ReturnType<typeof useCleanup>

/** The review of entries that may be there twice and, in a clean-up, of those that may not belong. */
export function useCleanup(store: VaultStore | undefined, notify: Notify) {
  const t = useTranslate()
  const [shown, setShown] = useState<'duplicates' | 'cleanup' | null>(null)
  const [proposed, setProposed] = useState<RemovalCandidate[]>([])
  const [checked, setChecked] = useState<ReadonlySet<string>>(new Set())
  const [chosenPair, choosePair] = useState<MergeSuggestion | null>(null)
  const [cleaning, whileCleaning] = useBusy()
  const [merging, whileMerging] = useBusy()

  const isPresent = (id: string) => store !== undefined && entityById(store, id) !== undefined
  const isWhole = ({ intoId, fromId }: MergeSuggestion) => isPresent(intoId) && isPresent(fromId)
  // While neither list is shown the hook gets no store, so no search is started. The filter
  // matters because the hook may still return the pairs of an earlier store, with ids that are
  // gone by now.
  const duplicates = useDuplicates(shown ? store : undefined)?.filter(isWhole)
  // A chosen pair counts only while both its entities exist, so `merge` can't start on one that
  // has lost a side.
  const pendingPair = chosenPair && isWhole(chosenPair) ? chosenPair : null
  const removals = proposed.filter(({ id }) => isPresent(id))
  const checkedIds = removals.map(({ id }) => id).filter(id => checked.has(id))

  const notifyOf = (key: TextKey, shownMs = 5000) => notify({ text: t(key), shownMs })

  // `revert` is a function because the undo call must not be made before the user asks for it.
  function notifyWithUndo(
    text: string,
    revert: () => Promise<IpcResult<unknown>> | undefined,
    undone: TextKey,
  ) {
    async function undo() {
      notify({ text, shownMs: 8000 })
      // The vault is loaded again whether or not the undo worked, so the screen shows what is
      // stored in either case.
      const isUndone = await dataForAccount(revert())
      await reloadVault()
      if (isUndone) notifyOf(undone, 4000)
      else notifyOf('chat.somethingWrong')
    }
    notify({ text, shownMs: 8000, undo })
  }

  function reviewDuplicates() {
    choosePair(null)
    setShown('duplicates')
  }

  async function scan() {
    const candidates = await whileCleaning(dataForAccount(bridge()?.vault.cleanupScan()))
    if (!candidates) return notifyOf('chat.somethingWrong')
    setProposed(candidates)
    // Every proposal starts out checked; the user takes out what should stay.
    setChecked(new Set(candidates.map(({ id }) => id)))
    choosePair(null)
    setShown('cleanup')
  }

  function check(id: string, on: boolean) {
    // Starts from `checkedIds`, not `checked`, which also drops ids that have left the store. With
    // a and b checked and b gone, checking c stores a and c.
    setChecked(new Set(on ? [...checkedIds, id] : checkedIds.filter(each => each !== id)))
  }

  async function removeChecked() {
    const result = await whileCleaning(changeVault(bridge()?.vault.cleanupApply(checkedIds)))
    if (!result) return notifyOf('chat.somethingWrong')
    // Without this, entries brought back by an undo would return to the list already checked.
    setChecked(new Set())
    notifyWithUndo(
      t('vault.cleanedUp', { n: result.removed.length }),
      () => bridge()?.vault.undoLast(),
      'vault.undone',
    )
  }

  async function markNotDuplicate({ intoId: entity, fromId: other }: MergeSuggestion) {
    const edit = bridge()?.vault.applyEdit([{ op: 'markNotSameAs', entity, other }])
    if (!(await changeVault(edit))) return notifyOf('duplicates.notDuplicateFailed')
    notifyWithUndo(
      t('duplicates.markedNotDuplicate'),
      () => bridge()?.vault.applyEdit([{ op: 'unmarkNotSameAs', entity, other }]),
      'duplicates.matchRestored',
    )
  }

  async function merge() {
    if (!pendingPair || !store) return
    const { intoId, fromId } = pendingPair
    const merged = await whileMerging(dataForAccount(MemoryApi.merge({ intoId, fromId })))
    if (!merged) return notifyOf(`${textsFor(pendingPair)}.mergeFailed`)
    // Reached only after a successful merge; a failed one keeps the pair chosen, so it can be
    // tried again.
    choosePair(null)
    notifyWithUndo(
      t('duplicates.merged', pairNames(pendingPair, store, t)),
      () => MemoryApi.undo(merged),
      'duplicates.mergeUndone',
    )
    await reloadVault()
  }

  function close() {
    // Closing is ignored while a merge runs, so its list stays up until the outcome is known.
    if (!merging) setShown(null)
  }

  return {
    shown,
    duplicates,
    removals,
    checkedIds,
    pendingPair,
    cleaning,
    merging,
    reviewDuplicates,
    scan,
    check,
    removeChecked,
    markNotDuplicate,
    choosePair,
    merge,
    close,
  }
}
