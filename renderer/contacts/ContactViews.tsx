import { useState } from 'react'
import { NoticeLine } from '../kit/NoticeLine.tsx'
import { useNotice } from '../kit/notice.ts'
import { openEntity } from '../memory/open-entity.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useVault } from '../store/vault.ts'
import { VaultAddDialog } from './adding/VaultAddDialog.tsx'
import { goBackTo } from './browser/browser-state.ts'
import { VaultBrowser } from './browser/VaultBrowser.tsx'
import { PersonPage } from './person/PersonPage.tsx'
import { CleanupDialog } from './upkeep/CleanupDialog.tsx'
import { useCleanup } from './upkeep/use-cleanup.ts'

/** The dialogs open over the list, so that closing them leads back to it. */
export function ContactsView() {
  const { openMeetingReview } = useMeetingStore.getState()
  const { data: store } = useVault()
  const [notice, notify] = useNotice()
  const [adding, setAdding] = useState(false)
  const cleanup = useCleanup(store, notify)
  const open = (id: string) => openEntity(id, 'vault-browser')
  return (
    <>
      {!cleanup.shown && <NoticeLine notice={notice} />}
      <VaultBrowser
        onOpenEntity={open}
        onOpenMeeting={id => openMeetingReview(id, 'vault-browser')}
        onAdd={() => setAdding(true)}
        onReviewDuplicates={cleanup.reviewDuplicates}
      />
      <VaultAddDialog open={adding} onOpenDetails={open} onClose={() => setAdding(false)} />
      {store && <CleanupDialog cleanup={cleanup} store={store} notice={notice} />}
    </>
  )
}

export function SelectedPerson() {
  const entityId = useMeetingStore(store => store.selectedEntityId)
  const { openMeetingReview } = useMeetingStore.getState()
  if (!entityId) return <ContactsView />
  return (
    <PersonPage
      key={entityId}
      entityId={entityId}
      onBack={() => goBackTo(useMeetingStore.getState().entityReturnView)}
      onOpenMeeting={id => openMeetingReview(id, 'person')}
      onOpenEntity={id => openEntity(id, 'person')}
    />
  )
}
