/*
 * Shows the contacts as a side panel with a search, the user's own profile and buttons for upkeep.
 * The store and the search text are turned into one flat list of headings and contacts, which a
 * virtual list draws. Clean-up and rebuild run outside; the panel starts them and reads their
 * state to show progress and lock its buttons. A click on a row opens that contact.
 */
import { Brush, Plus, RefreshCw, Waypoints } from 'lucide-react'
import { memo, useMemo, useState } from 'react'
import {
  emptyVaultStore,
  SELF_ID,
  type VaultEntity,
  type VaultStore,
} from '../../../common/identity/vault-store.ts'
import { dotted } from '../../answers/passage-preview.ts'
import { contactFilter, contactSubtitle, groupContacts, kindTitle } from '../../contacts/contact-list.ts'
import type { Cleanup } from '../../contacts/upkeep/use-cleanup.ts'
import type { Rebuild } from '../../contacts/upkeep/use-rebuild.ts'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { SearchField } from '../../kit/SearchField.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { MutedNote } from '../../memory/display/Sections.tsx'
import { openContact } from '../../store/navigation.ts'
import { useTranslate } from '../../texts/language.tsx'
import styles from './ContactsPanel.module.css'

/**
 * One shared object for the whole module: a new empty store on each render would change the
 * dependency of the memos below and make them run every time.
 */
const NO_STORE = emptyVaultStore()
/**
 * Headings and contacts are items of the same list and share this height, so the styles of both
 * have to fit it.
 */
const ROW_HEIGHT = 30

interface ContactsPanelProps {
  /** Closed, it keeps its search text. */
  open: boolean
  store: VaultStore | undefined
  cleanup: Cleanup
  rebuild: Rebuild
  onAdd: () => void
  onGraph: () => void
}

export function ContactsPanel({
  open,
  store = NO_STORE,
  cleanup,
  rebuild,
  onAdd,
  onGraph,
}: ContactsPanelProps) {
  const t = useTranslate()
  const [search, setSearch] = useState('')
  // Depends on the store alone, so typing in the search reuses the prepared filter and only
  // applies it again.
  const filter = useMemo(() => contactFilter(store), [store])
  // Each group is flattened to its kind followed by its entities: [['person', [a, b]]] becomes
  // ['person', a, b]. A string is therefore a heading and an object a contact, and the list below
  // relies on that both for keys and for drawing.
  const rows = useMemo(
    () => groupContacts(filter(search)).flatMap(([kind, entities]) => [kind, ...entities]),
    [filter, search],
  )
  // Has to stay below the hooks, since React needs the same hooks in the same order on every
  // render, open or closed.
  if (!open) return null

  const isEmpty = Object.keys(store.entities).length === 0
  // Only null means that no rebuild runs; an empty progress text still counts as running.
  const rebuilding = rebuild.progress !== null
  // Either job locks both buttons, so neither can be started from here while the other is at work.
  const working = cleanup.cleaning || rebuilding
  // Without a profile all three are empty and the user's own row is left out; one filled field is
  // enough to show it, with a general label in place of a missing name.
  const { name = '', role = '', org = '' } = store.profile ?? {}
  return (
    <aside className={styles.panel} aria-label={t('vault.tavrineVault')}>
      <header>
        <h2>{t('vault.tavrineVault')}</h2>
        <IconButton icon={Plus} label={t('add.title')} onClick={onAdd} />
        <IconButton icon={Waypoints} label={t('vault.graphTooltip')} disabled={isEmpty} onClick={onGraph} />
      </header>
      {!isEmpty && (
        <SearchField
          className={styles.search}
          label={t('vault.searchVault')}
          value={search}
          onChange={setSearch}
        />
      )}
      {rebuilding && (
        <p role="status" className={styles.progress}>
          <Spinner size={14} />
          {rebuild.progress}
        </p>
      )}
      <div className={styles.list}>
        {(name || role || org) && !search && (
          <>
            <h3>{t('vault.you')}</h3>
            <Row id={SELF_ID} name={name || t('vault.me')} subtitle={dotted(role, org)} />
          </>
        )}
        {isEmpty && !rebuilding && <MutedNote>{t('vault.vaultEmpty')}</MutedNote>}
        {!isEmpty && search.trim() && rows.length === 0 && (
          <MutedNote>{t('vault.noVaultMatch', { q: search })}</MutedNote>
        )}
        <VirtualList
          items={rows}
          itemKey={row => (typeof row === 'string' ? row : row.id)}
          height={ROW_HEIGHT}
        >
          {row =>
            typeof row === 'string' ? <h3>{kindTitle(row, t)}</h3> : <ContactRow entity={row} store={store} />
          }
        </VirtualList>
      </div>
      <footer>
        <Button
          variant="ghost"
          size="sm"
          title={t('vault.cleanUpTooltip')}
          disabled={working || isEmpty}
          onClick={cleanup.scan}
        >
          <Brush size={14} aria-hidden />
          {t(cleanup.cleaning ? 'vault.cleaning' : 'vault.cleanUp')}
        </Button>
        <Button variant="ghost" size="sm" disabled={working} onClick={rebuild.start}>
          <RefreshCw size={14} aria-hidden />
          {t(rebuilding ? 'vault.building' : 'vault.rebuild')}
        </Button>
      </footer>
    </aside>
  )
}

/**
 * Memoised on the entity and the store, so a contact that stays in the list while the user types
 * is not drawn again. The subtitle is worked out from the whole store, so a new store object
 * redraws every mounted row.
 */
const ContactRow = memo(function ContactRow({ entity, store }: { entity: VaultEntity; store: VaultStore }) {
  return <Row id={entity.id} name={entity.name} subtitle={contactSubtitle(entity, store, useTranslate())} />
})

function Row({ id, name, subtitle }: { id: string; name: string; subtitle: string }) {
  return (
    <button
      type="button"
      className={`${layout.between} ${layout.opener} ${styles.row}`}
      aria-label={name}
      onClick={() => openContact(id)}
    >
      <span dir="auto" className={layout.oneLine}>
        {name}
      </span>
      {subtitle && (
        <small dir="auto" className={layout.oneLine}>
          {subtitle}
        </small>
      )}
    </button>
  )
}
