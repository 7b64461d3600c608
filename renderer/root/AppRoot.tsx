/*
 * Decides what a window draws. A small window is recognised by its hash and gets a single
 * component; any other gets the main window, which first waits for the account, then shows either
 * the sign-in screen or the frame. The frame takes the current view from the meeting store, looks
 * up its page and surrounds it with dialogs, banners and the sidebar. The live meeting is drawn
 * without the sidebar.
 */
import { Suspense } from 'react'
import { EncryptionGate } from '../accounts/EncryptionGate.tsx'
import { EncryptionMigrationBanner } from '../accounts/EncryptionMigrationBanner.tsx'
import { HandoffSwitchDialog } from '../accounts/HandoffSwitchDialog.tsx'
import { RecoveryReminderPrompt } from '../accounts/RecoveryReminderPrompt.tsx'
import { SignInScreen } from '../accounts/SignInScreen.tsx'
import { CompanyTour } from '../company/tour/CompanyTour.tsx'
import { DictationTour } from '../dictation/DictationTour.tsx'
import { DictationPill } from '../dictation/pill/DictationPill.tsx'
import { PrivacyOnboarding } from '../first-run/PrivacyOnboarding.tsx'
import { WhatsNewDialog } from '../first-run/WhatsNewDialog.tsx'
import { NeedsSpeakersBanner } from '../home/NeedsSpeakersBanner.tsx'
import { ImportMeeting } from '../import/ImportMeeting.tsx'
import { LoadingState } from '../kit/QueryState.tsx'
import { ToastHost } from '../kit/ToastHost.tsx'
import { CameraBubble } from '../live/CameraBubble.tsx'
import { FloatingRecordingBar } from '../live/FloatingRecordingBar.tsx'
import { SilenceWarning } from '../live/LiveMeetingView.tsx'
import { RecordingPill } from '../live/RecordingPill.tsx'
import { useSilenceStop } from '../live/silence-stop.ts'
import { useNoteAutosave } from '../notes/saving/account-queue.ts'
import { PaletteHost } from '../palette/PaletteHost.tsx'
import { ResearchLayer } from '../research/ResearchLayer.tsx'
import { Sidebar } from '../sidebar/Sidebar.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { ForcedUpdateOverlay } from '../updates/ForcedUpdateOverlay.tsx'
import { UpdateBanner } from '../updates/UpdateBanner.tsx'
import styles from './AppRoot.module.css'
import { EditMenu } from './EditMenu.tsx'
import { useMainWindowEvents } from './main-window-events.ts'
import { usePageFocus } from './page-focus.ts'
import { shouldShowSignIn, useAccount } from './sign-in-gate.ts'
import { TestBuildBadge } from './TestBuildBadge.tsx'
import { views } from './views.tsx'

/** One bundle serves every window: the main process opens each small one with a hash of its own. */
export function AppRoot() {
  // The small windows return before MainWindow is mounted, so its autosave, event subscriptions
  // and account request don't run a second time in them. The hash is read while rendering and not
  // watched: a later change of it alone draws nothing new.
  if (location.hash === '#/floating') return <FloatingRecordingBar />
  if (location.hash === '#/camera') return <CameraBubble />
  if (location.hash === '#/dictation-pill') return <DictationPill />
  return (
    <>
      <MainWindow />
      <ForcedUpdateOverlay />
      <EditMenu />
    </>
  )
}

function MainWindow() {
  const account = useAccount()
  const recordingState = useMeetingStore(store => store.state)
  // Both hooks stand above the early returns, as React needs the same hooks on each render. They
  // therefore also run while the account is unknown or the sign-in screen is up.
  useNoteAutosave()
  useMainWindowEvents()

  // Null means that no reply has come yet, which is not the same as signed out. An empty window
  // keeps the sign-in screen from flashing up for somebody who is signed in.
  if (!account) return <div className={styles.window} />
  // Signed out and 'idle' gives the sign-in screen; signed out and 'starting' keeps the frame, so
  // the recording stays within reach.
  if (shouldShowSignIn(account.signedIn, recordingState)) {
    return (
      <div className={styles.window}>
        <TestBuildBadge />
        <SignInScreen />
      </div>
    )
  }
  // another account gets a frame of its own: nothing half-typed may cross over
  return <Frame key={account.userId} />
}

function Frame() {
  const view = useMeetingStore(store => store.currentView)
  const starting = useMeetingStore(store => store.state === 'starting')
  // A recording that starts takes the screen at once, whatever view the store still names.
  const shown = starting ? 'meeting' : view
  const View = views[shown] ?? views.home
  // Only pages about one person, project or meeting have a subject; the rest get null. Selecting
  // just that id spares the frame a render when an unrelated selection changes.
  const subject = useMeetingStore(store =>
    shown === 'person'
      ? store.selectedEntityId
      : shown === 'project'
        ? store.selectedProjectId
        : shown === 'review'
          ? store.selectedMeetingId
          : null,
  )
  // Going from one person to another keeps the view but changes the string, say from "person 4" to
  // "person 7", so it counts as a new place for the focus. In the live meeting the ref stays empty
  // and the focus is left alone.
  const main = usePageFocus(`${shown} ${subject}`)
  useSilenceStop()
  // The boundary encloses the page alone, so sidebar, banners and dialogs stay up while the code
  // of a page loads.
  const page = (
    <Suspense fallback={<LoadingState />}>
      <View />
    </Suspense>
  )
  return (
    <>
      <TestBuildBadge />
      <ToastHost />
      <PaletteHost />
      <ResearchLayer />
      <EncryptionGate />
      <HandoffSwitchDialog />
      <RecoveryReminderPrompt />
      <ImportMeeting />
      <PrivacyOnboarding />
      <WhatsNewDialog />
      <DictationTour />
      <CompanyTour />
      <div className={styles.column}>
        <UpdateBanner />
        {shown !== 'meeting' && <SilenceWarning />}
        <div className={styles.frame}>
          {shown === 'meeting' ? (
            page
          ) : (
            <>
              <Sidebar />
              <main ref={main} tabIndex={-1} className={styles.main}>
                <RecordingPill />
                <EncryptionMigrationBanner />
                <NeedsSpeakersBanner />
                {page}
              </main>
            </>
          )}
        </div>
      </div>
    </>
  )
}
