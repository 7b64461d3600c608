/*
 * Shows the contacts page: a header, a banner for likely duplicates, a filter bar, and a list or a
 * graph beneath. VaultBrowser waits for the store and hands it to Contacts, which holds search,
 * kind, sort and view as state. The store and the meetings become sorted rows, useContactSearch
 * splits these into shown and hidden, and body() picks what to render. The starting state comes
 * from initialBrowserState, and the last state goes back through keepBrowserState when the page
 * unmounts, so a return visit can pick it up.
 */
import { List, Plus, SearchX, Users, Waypoints } from 'lucide-react'
import { lazy, Suspense, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { Button } from '../../kit/Button.tsx'
import { selectClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { EmptyState, FailedState, LoadingState } from '../../kit/QueryState.tsx'
import { SearchField } from '../../kit/SearchField.tsx'
import { SegmentedControl } from '../../kit/SegmentedControl.tsx'
import { Page, scrollToTop } from '../../memory/display/Page.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { openEntity, openMeeting } from '../../store/navigation.ts'
import { useVault } from '../../store/vault.ts'
import { useTranslate } from '../../texts/language.tsx'
import { type ContactSort, contactRows } from '../model/contact-rows.ts'
import { isOfPeople } from '../upkeep/cleanup-rules.ts'
import { useDuplicates } from '../upkeep/duplicates.ts'
import { initialBrowserState, keepBrowserState } from './browser-state.ts'
import { ContactList, HiddenContacts } from './ContactList.tsx'
import { useContactSearch } from './contact-search.ts'
import styles from './VaultBrowser.module.css'

/**
 * lazy() needs a module with a default export, so the named VaultGraph is wrapped as one. The
 * graph's code loads when the graph is first rendered, and the Suspense boundary in body() covers
 * the wait.
 */
const VaultGraph = lazy(async () => ({ default: (await import('../graph/VaultGraph.tsx')).VaultGraph }))

interface VaultBrowserProps {
  /**
   * Called by the add button in the header and by the one in the empty state.
   */
  onAdd: () => void
  onReviewDuplicates: () => void
}

/** Every person, organisation and tool, as a list or as a graph. */
export function VaultBrowser(props: VaultBrowserProps) {
  const t = useTranslate()
  const { data: store, isError, refetch } = useVault()
  // The store is checked before the error, so contacts that are already loaded stay on screen even
  // if isError is set. The failure text needs both an error and no data.
  if (store) return <Contacts store={store} {...props} />
  if (!isError) return <LoadingState text={t('vaultBrowser.loading')} />
  return <FailedState text={t('vaultBrowser.loadFailed')} onRetry={() => void refetch()} />
}

/**
 * Mounted once there is a store, so its mount effect restores the scroll position on a page that
 * already has its contacts.
 */
function Contacts({ store, onAdd, onReviewDuplicates }: VaultBrowserProps & { store: VaultStore }) {
  const t = useTranslate()
  const meetings = useMeetingStore(state => state.meetings)
  // Read once through the state initialiser. The module variables behind it change later, while
  // the fields and the scroll effect must all start from one and the same snapshot.
  const [initial] = useState(initialBrowserState)
  const [search, setSearch] = useState(initial.search)
  const [kind, setKind] = useState(initial.kind)
  const [sort, setSort] = useState(initial.sort)
  const [view, setView] = useState(initial.view)
  const header = useRef<HTMLElement>(null)
  // Holds the latest choices for the cleanup below, which closes over the first render and would
  // otherwise save the values the page opened with. The scrollTop of 0 is a placeholder that the
  // cleanup replaces.
  const current = useRef(initial)
  current.current = { search, kind, sort, view, scrollTop: 0 }
  // A layout effect, so the old position is set before the browser paints and the page doesn't
  // visibly jump. The scroller is found at mount and kept for the cleanup, which reads its
  // position on leaving. Since initial doesn't change, this runs at mount and unmount, not on each
  // keystroke.
  useLayoutEffect(() => {
    const scroller = header.current?.closest('main')
    scroller?.scrollTo(0, initial.scrollTop)
    return () => keepBrowserState({ ...current.current, scrollTop: scroller?.scrollTop ?? 0 })
  }, [initial])
  const contacts = useMemo(
    () => contactRows(store, meetings, { sort, includeTools: true }),
    [store, meetings, sort],
  )
  const { shown, hidden, overviews } = useContactSearch(contacts, search, kind)
  // While useDuplicates has no result the count is 0, which keeps the banner away.
  const duplicates = useDuplicates(store)?.filter(isOfPeople).length ?? 0

  const addButton = (className?: string) => (
    <Button className={className} onClick={onAdd}>
      <Plus size={16} aria-hidden />
      {t('add.submit')}
    </Button>
  )
  // The order of the checks matters: a store without contacts offers the add button, while a
  // search without matches just says so.
  const body = () => {
    if (contacts.length === 0)
      return (
        <EmptyState icon={Users} text={t('vaultBrowser.empty')}>
          {addButton()}
        </EmptyState>
      )
    // Hidden matches count as a result in the list, which shows them below the others. The graph
    // has no place for them, so there an empty shown is enough for this message.
    if (shown.length === 0 && (hidden.length === 0 || view === 'graph'))
      return <EmptyState icon={SearchX} text={t('vaultBrowser.noResults')} />
    // The key remounts HiddenContacts when the search starts or is cleared, with the new value of
    // open. Going from "" to "a" changes the key from "false" to "true"; going on to "an" leaves
    // it mounted.
    if (view === 'list')
      return (
        <>
          <ContactList contacts={shown} overviews={overviews} />
          <HiddenContacts key={String(search !== '')} contacts={hidden} open={search !== ''} />
        </>
      )
    // The graph gets the whole store rather than the shown rows. Search and kind decide here just
    // whether it appears.
    return (
      <div className={styles.graph}>
        <Suspense fallback={<LoadingState />}>
          <VaultGraph
            embedded
            store={store}
            meetings={meetings}
            onSelect={openEntity}
            onSelectMeeting={openMeeting}
          />
        </Suspense>
      </div>
    )
  }
  return (
    <Page wide>
      <header ref={header} className={layout.pageHeader}>
        <h1>{t('vault.vault')}</h1>
        {addButton(layout.end)}
      </header>
      {duplicates > 0 && (
        <button type="button" className={styles.duplicates} onClick={onReviewDuplicates}>
          {duplicates === 1
            ? t('vaultBrowser.mergeBannerOne')
            : t('vaultBrowser.mergeBannerMany', { count: duplicates })}
          <span>{t('vaultBrowser.review')}</span>
        </button>
      )}
      <search
        onChange={event => scrollToTop(event.currentTarget)}
        aria-label={t('vaultBrowser.filterLabel')}
        className={styles.filters}
      >
        <SearchField
          className={styles.search}
          label={t('vaultBrowser.searchLabel')}
          placeholder={t('vaultBrowser.searchPlaceholder')}
          value={search}
          onChange={setSearch}
        />
        <SegmentedControl
          label={t('vaultBrowser.filterLabel')}
          options={[
            ['all', t('vaultBrowser.filterAll')],
            ['person', t('vault.people')],
            ['org', t('vault.organizations')],
          ]}
          value={kind}
          onChange={setKind}
        />
        <select
          className={`${selectClass} ${styles.sort}`}
          aria-label={t('vaultBrowser.sortLabel')}
          title={t('vaultBrowser.sortLabel')}
          value={sort}
          onChange={event => setSort(event.target.value as ContactSort)}
        >
          <option value="lastMet">{t('vaultBrowser.sortLastMet')}</option>
          <option value="name">{t('vaultBrowser.sortName')}</option>
        </select>
        <fieldset className={styles.views} aria-label={t('graph.controls')}>
          <IconButton
            icon={List}
            label={t('vaultBrowser.listView')}
            aria-pressed={view === 'list'}
            onClick={() => setView('list')}
          />
          <IconButton
            icon={Waypoints}
            label={t('vaultBrowser.graphView')}
            aria-pressed={view === 'graph'}
            onClick={() => setView('graph')}
          />
        </fieldset>
      </search>
      {body()}
    </Page>
  )
}
