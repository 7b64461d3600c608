/** Unsaved drafts are also kept in the page's storage, by account, so that they outlast a quit or a sign-out. */
import { isRecord, parseJson } from '../../../common/values.ts'
import { readStored, removeStored, writeStored } from '../../kit/page-storage.ts'
import type { NoteDraft } from './draft.ts'

const storageKey = (userId: string) => `tavrine.unsavedNotes.${userId}`

export function readStoredDrafts(userId: string): NoteDraft[] {
  const drafts = parseJson(readStored(storageKey(userId)) ?? '')
  if (!Array.isArray(drafts)) return []
  return drafts
    .filter(draft => isRecord(draft) && typeof draft.markdown === 'string')
    .map(draft => ({ ...draft, edit: draft.edit && { ...draft.edit, restored: true } }))
}

export function storeDrafts(userId: string, drafts: NoteDraft[]): void {
  if (drafts.length > 0) writeStored(storageKey(userId), JSON.stringify(drafts))
  else removeStored(storageKey(userId))
}
