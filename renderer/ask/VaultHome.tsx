/*
 * Lays out the chat page and connects its parts: conversation, composer, contacts panel and the
 * dialogs above them. Chat, cleanup, rebuild and composer report through the same notify, so they
 * share one current notice. While there is no vault store, the recent items, dialogs and graph are
 * left out, but the chat and the panel are still drawn. The handlers for adding and for the graph
 * serve both the panel and the intents given to useVaultIntents.
 */
import { PanelRight, SquarePen } from 'lucide-react'
import { lazy, Suspense, useRef, useState } from 'react'
import { VaultAddDialog } from '../contacts/adding/VaultAddDialog.tsx'
import { CleanupDialog } from '../contacts/upkeep/CleanupDialog.tsx'
import { useCleanup } from '../contacts/upkeep/use-cleanup.ts'
import { useRebuild } from '../contacts/upkeep/use-rebuild.ts'
import { Button } from '../kit/Button.tsx'
import { NoticeLine } from '../kit/NoticeLine.tsx'
import { useNotice } from '../kit/notice.ts'
import { useStoredChoice } from '../kit/page-storage.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { openContact, openMeeting } from '../store/navigation.ts'
import { useVault } from '../store/vault.ts'
import { useTranslate } from '../texts/language.tsx'
import { ConversationView } from './chat/ConversationView.tsx'
import { HistoryMenu } from './chat/HistoryMenu.tsx'
import { useHomeChat } from './chat/use-home-chat.ts'
import { Welcome } from './chat/Welcome.tsx'
import { Composer, type ComposerHandle } from './composer/Composer.tsx'
import { ContactsPanel } from './panel/ContactsPanel.tsx'
import { RecentContext } from './RecentContext.tsx'
import styles from './VaultHome.module.css'
import { useVaultIntents } from './vault-intents.ts'

/**
 * lazy expects a module with a default export, so the named VaultGraph is wrapped into one. Its
 * code is loaded when the graph is first drawn, and Suspense shows nothing in the meantime.
 */
const VaultGraph = lazy(async () => ({
  default: (await import('../contacts/graph/VaultGraph.tsx')).VaultGraph,
}))

/** The "Chat" page: questions to the memory of all meetings, with the contacts beside them. */
export function VaultHome() {
  const t = useTranslate()
  const store = useVault().data
  const meetings = useMeetingStore(state => state.meetings)
  // While cleanup.shown is set, the dock leaves its notice line out; the cleanup dialog gets the
  // same notice.
  const [notice, notify] = useNotice()
  const [panel, showPanel] = useStoredChoice('tavrine.vaultOpen', ['true', 'false'], 'true')
  // The stored choice is a string, and "false" would count as true in a condition, hence the
  // comparison.
  const panelOpen = panel === 'true'
  // One value for both overlays, so the add dialog and the graph can't be open together. The
  // cleanup dialog is not part of it and follows cleanup instead.
  const [overlay, setOverlay] = useState<'add' | 'graph' | null>(null)
  const composer = useRef<ComposerHandle>(null)
  // The callback looks up the composer only when it is called, because the ref is still empty
  // during the first render.
  const chat = useHomeChat(notify, () => composer.current?.focus())
  // Called once here and handed to both the panel and the dialog, so that they work on the same
  // cleanup state.
  const cleanup = useCleanup(store, notify)
  const rebuild = useRebuild(notify)

  const add = () => {
    // adding from a text replaces the snapshot that a pending Undo would restore
    notify(null)
    setOverlay('add')
  }
  const graph = () => setOverlay('graph')
  const closeOverlay = () => setOverlay(null)
  useVaultIntents(store, {
    add,
    graph,
    cleanup: cleanup.scan,
    duplicateReview: cleanup.reviewDuplicates,
    rebuild: rebuild.start,
    // Opens the panel rather than toggling it, so asking for it while it is open doesn't close it.
    browser: () => showPanel('true'),
  })

  return (
    <div className={styles.page} data-fills-window>
      <div className={styles.chat}>
        <header>
          <h1>{t('nav.chat')}</h1>
          <Button variant="ghost" size="sm" title={t('vault.newChat')} onClick={chat.startNew}>
            <SquarePen size={15} strokeWidth={1.75} aria-hidden />
            <span>{t('vault.newChat')}</span>
          </Button>
          <HistoryMenu shownId={chat.id} onOpen={chat.open} onDelete={chat.remove} />
          <Button
            variant={panelOpen ? 'subtle' : 'ghost'}
            size="sm"
            title={t(panelOpen ? 'vault.hideVault' : 'vault.showVault')}
            aria-expanded={panelOpen}
            onClick={() => showPanel(panelOpen ? 'false' : 'true')}
          >
            <PanelRight size={15} strokeWidth={1.75} aria-hidden />
            <span>{t('vault.vault')}</span>
          </Button>
        </header>
        {store && <RecentContext store={store} />}
        <ConversationView thread={chat.thread} busy={chat.busy} onAsk={chat.ask}>
          <Welcome store={store} onStart={text => composer.current?.put({ text, caret: text.length })} />
        </ConversationView>
        <div className={styles.dock}>
          {!cleanup.shown && <NoticeLine notice={notice} />}
          <Composer
            ref={composer}
            store={store}
            busy={chat.busy}
            researchOn={chat.researchOn}
            onToggleResearch={chat.toggleResearch}
            onAsk={chat.ask}
            notify={notify}
          />
        </div>
      </div>
      <ContactsPanel
        open={panelOpen}
        store={store}
        cleanup={cleanup}
        rebuild={rebuild}
        onAdd={add}
        onGraph={graph}
      />
      {store && (
        <>
          <VaultAddDialog open={overlay === 'add'} onClose={closeOverlay} />
          <CleanupDialog cleanup={cleanup} store={store} notice={notice} />
          <Suspense>
            {overlay === 'graph' && (
              <VaultGraph
                store={store}
                meetings={meetings}
                onSelect={openContact}
                onSelectMeeting={openMeeting}
                onClose={closeOverlay}
              />
            )}
          </Suspense>
        </>
      )}
    </div>
  )
}
