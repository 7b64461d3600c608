import { openVaultWith } from '../memory/client/vault-intent.ts'
import { openEntity } from '../memory/open-entity.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { goBackTo } from './browser/browser-state.ts'
import { VaultBrowser } from './browser/VaultBrowser.tsx'
import { PersonPage } from './person/PersonPage.tsx'

export function ContactsView() {
  const { openMeetingReview } = useMeetingStore.getState()
  return (
    <VaultBrowser
      onOpenEntity={id => openEntity(id, 'vault-browser')}
      onOpenMeeting={id => openMeetingReview(id, 'vault-browser')}
      onAdd={() => openVaultWith({ type: 'add' })}
      onReviewDuplicates={() => openVaultWith({ type: 'duplicateReview' })}
    />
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
