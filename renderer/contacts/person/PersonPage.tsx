/*
 * Shows one contact by turning what usePerson returns into a single outcome: a failure with a
 * retry, a loading state, a not-found text, or the full page. The identity card and the sections
 * get the same person and detail, so both draw from one state of the data. Every way out runs
 * through goBack: the back button, the empty state and a permanent deletion.
 */
import { UserX } from 'lucide-react'
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import { EmptyState, FailedState, LoadingState } from '../../kit/QueryState.tsx'
import { MemoryApi } from '../../memory/client/api.ts'
import { changeMemory } from '../../memory/client/query.ts'
import { BackButton } from '../../memory/display/Links.tsx'
import { Page } from '../../memory/display/Page.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { goBackTo } from '../browser/browser-state.ts'
import { PersonIdentityCard } from './PersonIdentityCard.tsx'
import styles from './PersonPage.module.css'
import { PersonSections } from './PersonSections.tsx'
import { usePerson } from './use-person.ts'

/**
 * Reads the store when it is called instead of subscribing, so the page does not re-render when
 * entityReturnView changes and still uses its current value.
 */
const goBack = () => goBackTo(useMeetingStore.getState().entityReturnView)

/**
 * Everything about one person, organisation or tool, from the identity store and from the memory. The id may be a former
 * one of a merged entity.
 */
export function PersonPage({ entityId }: { entityId: string }) {
  const t = useTranslate()
  const { vault, memory, isLoading, person, detail, memoryFailed } = usePerson(entityId)

  // A failed refetch that still has earlier data falls through, and the page stays up.
  if (vault.isError && !vault.data)
    return <FailedState text={t('person.loadFailed')} onRetry={() => void vault.refetch()} />
  if (isLoading) return <LoadingState text={t('person.loading')} />
  if (!person) {
    // While the memory query has failed, nothing proves that the contact does not exist, so a
    // retry stands here instead of the not-found text.
    return memoryFailed ? (
      <FailedState onRetry={() => void memory.refetch()} />
    ) : (
      <EmptyState icon={UserX} text={t('person.notFound')}>
        <Button data-back variant="secondary" onClick={goBack}>
          {t('common.back')}
        </Button>
      </EmptyState>
    )
  }

  // May differ from entityId after a merge. As the key below it remounts the card and the sections
  // for another contact, so local state such as a held proposal does not carry over.
  const { id } = person.insights.entity
  return (
    <Page>
      <BackButton onClick={goBack} />
      <div key={id} className={styles.columns}>
        <PersonIdentityCard {...person} detail={detail} />
        <div className={layout.stack}>
          {detail?.archived && (
            <div role="status" className={`${layout.caution} ${styles.archived}`}>
              {t('memory.person.archived')}
              <Button variant="secondary" size="sm" onClick={() => changeMemory(MemoryApi.restoreEntity(id))}>
                {t('memory.person.restore')}
              </Button>
            </div>
          )}
          {memoryFailed && <FailedState onRetry={() => void memory.refetch()} />}
          <PersonSections {...person} detail={detail} memoryFailed={memoryFailed} onRemoved={goBack} />
        </div>
      </div>
    </Page>
  )
}
