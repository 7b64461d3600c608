/*
 * Gives each account one save queue for the life of the page and sends its drafts through the
 * memory API. While a component with the hook is mounted, the signed-in account's queue runs; on
 * sign-out, account change or unmount it is paused but stays in the map with its drafts.
 */
import { useEffect } from 'react'
import { useAccountId } from '../../bridge/account.ts'
import { MemoryApi } from '../../memory/client/api.ts'
import { NoteAutosaveQueue } from './autosave-queue.ts'
import type { NoteDraft } from './draft.ts'
import { readStoredDrafts, storeDrafts } from './draft-storage.ts'

const queues = new Map<string, NoteAutosaveQueue>()

export function autosaveQueueOf(userId: string): NoteAutosaveQueue {
  // Stored drafts are read just when the queue is first made; later calls share that queue and its
  // unsaved drafts.
  const queue =
    queues.get(userId) ??
    new NoteAutosaveQueue(
      { send: draft => send(userId, draft), persist: drafts => storeDrafts(userId, drafts) },
      readStoredDrafts(userId),
    )
  queues.set(userId, queue)
  return queue
}

/** Saves the signed-in account's drafts on whatever page, also those left by an earlier run. */
export function useNoteAutosave(): void {
  const userId = useAccountId()
  useEffect(() => {
    if (!userId) return
    const queue = autosaveQueueOf(userId)
    queue.resume()
    return () => queue.pause()
  }, [userId])
}

async function send(userId: string, { localKey: _, entityId, ...draft }: NoteDraft) {
  // The local key stays on the page, and an empty entityId is left out of the request altogether.
  const request = { ...draft, ...(entityId && { entityId }), userId }
  const result = await MemoryApi.noteSave(request)
  if (result.success || result.error !== 'note-not-found') return result
  // deleted elsewhere meanwhile: the text becomes a new note
  return MemoryApi.noteSave({ ...request, id: undefined, edit: undefined })
}
