import type { ResearchTask } from '../../common/memory/research.ts'
import { reloadVault } from '../store/vault.ts'
import { MemoryApi, ResearchApi } from './client/api.ts'
import { reloadMemory } from './client/query.ts'
import { isTaskSettled } from './client/research-status.ts'
import { useMemoryStore } from './memory-store.ts'

/** Feeds the memory store from the main process until the returned function is called. */
export function wireMemoryEvents(onTaskSettled?: (task: ResearchTask) => unknown): () => void {
  const store = useMemoryStore.getState()
  let isReloading = false
  let isOutdated = false
  /** Once at a time: while many meetings are read, the changes come quicker than the screens load. */
  const reloadScreens = async () => {
    isOutdated = true
    if (isReloading) return
    isReloading = true
    while (isOutdated) {
      isOutdated = false
      store.noteChanged()
      await Promise.all([reloadMemory(), reloadVault()])
    }
    isReloading = false
  }
  const subscriptions = [
    ResearchApi.onUpdate(task => {
      store.upsertTask(task)
      if (isTaskSettled(task)) onTaskSettled?.(task)
    }),
    ResearchApi.onDispatched(store.recordDispatch),
    ResearchApi.onSuggested(store.recordSuggestion),
    MemoryApi.onStatus(status => {
      const hasOpened = status.ready && !useMemoryStore.getState().status?.ready
      useMemoryStore.setState({ status })
      if (!hasOpened) return
      // whatever was asked before got "not-ready"
      void reloadScreens()
      void store.loadResearch()
    }),
    MemoryApi.onChanged(reloadScreens),
  ]
  void store.refreshStatus()
  void store.loadResearch()
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe()
  }
}
