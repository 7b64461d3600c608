import { CircleAlert, UserX } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { EntityDetail } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState, LoadingState } from '../../kit/QueryState.tsx'
import { isMemoryUnavailable } from '../../memory/client/api.ts'
import { useMemoryQuery } from '../../memory/client/query.ts'
import { BackButton } from '../../memory/display/Links.tsx'
import layout from '../../memory/display/layout.module.css'
import { Page } from '../../memory/display/Page.tsx'
import { PersonMemorySection } from '../../memory/person/PersonMemorySection.tsx'
import { NoteMentions } from '../../notes/NoteMentions.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useVault } from '../../store/vault.ts'
import { useTranslate } from '../../texts/language.tsx'
import { type ContactInsights, personInsights } from '../model/insights.ts'
import { PersonConnectionsSection } from './PersonConnectionsSection.tsx'
import { PersonContextBox } from './PersonContextBox.tsx'
import { PersonEgoGraph } from './PersonEgoGraph.tsx'
import { PersonFactsSection } from './PersonFactsSection.tsx'
import { PersonIdentityCard } from './PersonIdentityCard.tsx'
import { PersonMeetingsSection } from './PersonMeetingsSection.tsx'
import styles from './PersonPage.module.css'
import { PersonStats } from './PersonStats.tsx'

interface PersonPageProps {
  /** May be a former id of a merged entity. */
  entityId: string
  onBack: () => void
  onOpenMeeting: (meetingId: string) => void
  onOpenEntity: (entityId: string) => void
}

/** Everything about one person, organisation or tool, from the identity store and from the memory. */
export function PersonPage({ entityId, onBack, onOpenMeeting, onOpenEntity }: PersonPageProps) {
  const t = useTranslate()
  const meetings = useMeetingStore(state => state.meetings)
  const { vault, person, detail, memoryPending } = usePerson(entityId)
  const [editingMeetings, setEditingMeetings] = useState(false)

  if (vault.isError && !vault.data) {
    return (
      <EmptyState icon={CircleAlert} text={t('person.loadFailed')}>
        <Button type="button" variant="secondary" onClick={() => vault.refetch()}>
          {t('failures.retry')}
        </Button>
      </EmptyState>
    )
  }
  if (person ? memoryPending : vault.isFetching) return <LoadingState text={t('person.loading')} />
  if (!person) {
    return (
      <EmptyState icon={UserX} text={t('person.notFound')}>
        <Button type="button" variant="secondary" onClick={onBack}>
          {t('common.back')}
        </Button>
      </EmptyState>
    )
  }

  const { store, insights } = person
  const { entity } = insights
  return (
    <Page>
      <BackButton onClick={onBack} />
      <div key={entity.id} className={styles.columns}>
        <PersonIdentityCard store={store} entity={entity} />
        <div className={layout.stack}>
          {detail && (
            <PersonMemorySection
              detail={detail}
              name={entity.name || detail.name}
              onOpenEntity={onOpenEntity}
              onRemoved={onBack}
            />
          )}
          <NoteMentions entityId={entity.id} />
          <PersonMeetingsSection
            store={store}
            insights={insights}
            meetings={meetings}
            editing={editingMeetings}
            onEditing={setEditingMeetings}
            onOpenMeeting={onOpenMeeting}
          />
          {!detail && <PersonContextBox entity={entity} />}
          <PersonStats insights={insights} onEditMeetings={() => setEditingMeetings(true)} />
          <PersonFactsSection insights={insights} onOpenMeeting={onOpenMeeting} />
          <PersonConnectionsSection
            store={store}
            insights={insights}
            onOpenEntity={onOpenEntity}
            onOpenMeeting={onOpenMeeting}
          />
          <PersonEgoGraph
            store={store}
            meetings={meetings}
            rootId={entity.id}
            onOpenEntity={onOpenEntity}
            onOpenMeeting={onOpenMeeting}
          />
        </div>
      </div>
    </Page>
  )
}

/**
 * The identity store leaves out archived contacts. One that is archived while its page is open stays on screen, so
 * that the user can undo it; one that is deleted goes once the memory has lost it too.
 */
function usePerson(entityId: string) {
  const meetings = useMeetingStore(state => state.meetings)
  const vault = useVault()
  const store = vault.data
  const current = useMemo(() => {
    const insights = store && personInsights(store, entityId, meetings)
    return store && insights ? { store, insights } : null
  }, [store, entityId, meetings])
  const lastSeen = useRef<{ store: VaultStore; insights: ContactInsights }>(null)
  if (current) lastSeen.current = current

  const id = lastSeen.current?.insights.entity.id ?? entityId
  const memory = useMemoryQuery(['entity', id], api => api.entity(id))
  const isUnavailable = memory.isError && isMemoryUnavailable(memory.error)
  const detail: EntityDetail | null = isUnavailable ? null : (memory.data ?? null)
  return { vault, person: current ?? (detail && lastSeen.current), detail, memoryPending: !memory.isFetched }
}
