/*
 * Chooses between the page of the selected person and the contact list with its dialogs. The
 * selection comes from the meeting store, and clearing it leads back to the list.
 */
import { useState } from 'react'
import { NoticeLine } from '../kit/NoticeLine.tsx'
import { useNotice } from '../kit/notice.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useVault } from '../store/vault.ts'
import { VaultAddDialog } from './adding/VaultAddDialog.tsx'
import { VaultBrowser } from './browser/VaultBrowser.tsx'
import { PersonPage } from './person/PersonPage.tsx'
import { CleanupDialog } from './upkeep/CleanupDialog.tsx'
import { useCleanup } from './upkeep/use-cleanup.ts'

/** The dialogs open over the list, so that closing them leads back to it. */
export function ContactsView() {
  const { data: store } = useVault()
  const [notice, notify] = useNotice()
  const [adding, setAdding] = useState(false)
  // Cleanup reports through the same notice that this view shows. While its dialog is up, the line
  // above the list is withheld and the notice goes to the dialog instead.
  const cleanup = useCleanup(store, notify)
  return (
    <>
      {!cleanup.shown && <NoticeLine notice={notice} />}
      <VaultBrowser onAdd={() => setAdding(true)} onReviewDuplicates={cleanup.reviewDuplicates} />
      <VaultAddDialog open={adding} onClose={() => setAdding(false)} />
      {store && <CleanupDialog cleanup={cleanup} store={store} notice={notice} />}
    </>
  )
}

export function SelectedPerson() {
  const entityId = useMeetingStore(store => store.selectedEntityId)
  // The key remounts the page for another person, so no local state carries over.
  return entityId ? <PersonPage key={entityId} entityId={entityId} /> : <ContactsView />
}
