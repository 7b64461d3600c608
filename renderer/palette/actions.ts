/*
 * Maps each palette action to a text key and a function that runs it. The functions either switch
 * the view in the meeting store or hand a request to the vault, merge or import code, so nothing
 * here renders or returns a result.
 */
import { requestMeetingImport } from '../home/import-request.ts'
import { openVaultWith } from '../memory/client/vault-intent.ts'
import { requestMergeMode } from '../merge/merge-request.ts'
import { type AppView, useMeetingStore } from '../store/meeting-store.ts'
import type { TextKey } from '../texts/dictionary.ts'

/**
 * The keys double as item ids: PaletteHost looks an action up by its key and gives extra weight to
 * 'vault', so renaming a key means changing it there too. goHome is read while this table is being
 * built, which works because function declarations are hoisted; a const arrow function below would
 * throw.
 */
export const paletteActions: Record<string, { label: TextKey; run: () => void }> = {
  add: { label: 'command.addToVault', run: () => openVaultWith({ type: 'add' }) },
  home: { label: 'command.openHome', run: goHome },
  vault: { label: 'command.openVault', run: () => show('vault-browser') },
  chat: { label: 'nav.chat', run: () => show('vault') },
  graph: { label: 'command.openGraph', run: () => openVaultWith({ type: 'graph' }) },
  duplicates: { label: 'command.reviewDuplicates', run: () => openVaultWith({ type: 'duplicateReview' }) },
  cleanup: { label: 'command.cleanUpVault', run: () => openVaultWith({ type: 'cleanup' }) },
  rebuild: { label: 'command.rebuildVault', run: () => openVaultWith({ type: 'rebuild' }) },
  newMeeting: { label: 'command.newMeeting', run: goHome },
  importMeeting: { label: 'command.importMeeting', run: requestMeetingImport },
  addShared: { label: 'command.addShared', run: () => show('settings') },
  merge: {
    label: 'command.mergeMeetings',
    run: () => {
      goHome()
      requestMergeMode()
    },
  },
  settings: { label: 'command.openSettings', run: () => show('settings') },
}

function show(view: AppView): void {
  useMeetingStore.getState().setCurrentView(view)
}

function goHome(): void {
  useMeetingStore.getState().setSelectedMeetingId(null)
  show('home')
}
