import { join } from 'node:path'
import { pageEnvironment, pageSwitches } from '../../bridge/environment.ts'
import { APP_URL_SCHEME, type AuthState } from '../../common/auth.ts'
import { PRODUCT_NAME } from '../../common/product.ts'
import { messageOf } from '../../common/values.ts'
import { findBrowser, tooOldMessage } from '../../platform/browser-program.ts'
import type { Desktop } from '../../platform/desktop.ts'
import type { Folders } from '../../platform/folders.ts'
import { systemLocale } from '../../platform/languages.ts'
import { Power } from '../../platform/power.ts'
import { QuitSteps } from '../../platform/quit-steps.ts'
import { registerUrlScheme } from '../../platform/url-scheme.ts'
import { startDailyLog } from '../logs/daily-log.ts'
import { logError, openErrorLog } from '../logs/error-log.ts'
import { interfaceLanguage } from '../texts/interface-language.ts'
import { setLanguageProvider } from '../texts/main-text.ts'
import { root, version } from './build.ts'
import { contentSecurityPolicy } from './content-policy.ts'
import { DeepLinks } from './deep-links.ts'
import { serveLocalMedia } from './local-media.ts'
import type { ServicesStart } from './local-services.ts'
import { registerHandlers } from './register-handlers.ts'
import { createHandle } from './requests.ts'
import { createServices, type Services } from './services.ts'
import { StartError } from './start-error.ts'
import { Windows } from './windows.ts'

const LATER_MS = 1000

export interface Running {
  /** A later start of the program hands its arguments over and ends. */
  secondStart: (args: string[]) => void
}

/** Reads top to bottom as what happens when the application starts. */
export async function startApp(
  args: string[],
  folders: Folders,
  desktop: Desktop,
  { hosts, ready }: ServicesStart,
): Promise<Running> {
  console.log(`[Crash] minidumps → ${join(folders.userData, 'crashes')}`)
  startDailyLog(folders.logs)
  openErrorLog(join(folders.userData, 'error-logs'))
  // a forgotten failure anywhere must not end a running recording
  process.on('unhandledRejection', error => logError('main', messageOf(error), error))

  const services = await createServices(folders, hosts)
  const { settings, accounts, library, capture, liveTranscription } = services
  setLanguageProvider(() => interfaceLanguage(settings, systemLocale))

  const recoverMeetings = async () => {
    await library.recordings.recoverOrphanedPartials()
    // the page may have read the list before
    windows.sendToMainWindow('sync:updated')
  }
  const stopCaptures = () => {
    liveTranscription.abandon()
    capture.systemAudio.stopSystemAudio()
    return library.temp.finalize()
  }
  const windows = new Windows(desktop, pageSwitches(args), {
    activeRecordingId: () => library.active.activeRecordingId(),
    clearActiveRecordingId: () => library.active.clearActiveRecordingId(),
    stopCaptures,
    recoverOrphanedPartials: recoverMeetings,
  })
  followAccount(services, ready, recoverMeetings)
  registerHandlers(createHandle(desktop.messages), services, windows)
  desktop.serve(pageAnswers(services))

  const quitSteps = new QuitSteps()
  quitSteps.add(() => accounts.keys.dispose())
  quitSteps.add(stopCaptures)
  quitSteps.add(() => library.recordings.idle())
  const quit = async () => {
    await quitSteps.run()
    await desktop.stop()
    process.exit()
  }
  desktop.on('allWindowsClosed', () => {
    if (process.platform !== 'darwin') void quit()
  })
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void quit())

  await windows.showMainWindow().catch(error => {
    throw new StartError(
      tooOldMessage(findBrowser() ?? '') ?? `The window could not be opened: ${error.message}`,
    )
  })

  const links = new DeepLinks({
    ...accounts,
    scheme: APP_URL_SCHEME,
    isUnlocked: () => accounts.keys.isUnlocked(),
    pullAll: services.pullAll,
    showMainWindow: () => windows.showMainWindow(),
    sendToMainWindow: windows.sendToMainWindow,
    uiLanguage: () => settings.get('uiLanguage'),
  })
  await links.start(args)
  // what nobody sees yet must not hold up the first page
  setTimeout(() => void startTheRest(windows, services), LATER_MS)
  return {
    secondStart: given => {
      void windows.showMainWindow()
      const link = links.linkAmong(given)
      if (link) void links.handleDeepLink(link)
    },
  }
}

async function startTheRest(windows: Windows, { capture, liveTranscription }: Services): Promise<void> {
  await windows.createFloatingWindow()

  const power = new Power()
  power.on('suspend', () => console.log('[Power] System suspending'))
  power.on('resume', () => console.log('[Power] System resumed — recovering audio pipeline'))
  power.on('resume', () => liveTranscription.resumeLiveTranscription())
  power.on('resume', () => void capture.systemAudio.restartSystemAudioAfterResume())
  power.start()

  // a trial profile must not take the links away from the real one
  if (!process.env.PELLWYN_USERDATA_DIR) {
    registerUrlScheme(APP_URL_SCHEME, PRODUCT_NAME, [process.execPath, join(root, 'main', 'index.ts')])
  }
}

/** Every service that keeps something for each account switches here, before the window hears of the change. */
function followAccount(
  { accounts, library }: Services,
  servicesReady: Promise<unknown>,
  recoverMeetings: () => Promise<void>,
): void {
  const { auth, keys } = accounts
  const apply = ({ userId, email }: AuthState) => {
    library.recordings.setLibraryUser(userId)
    keys.setActiveUser(userId, email)
  }
  auth.onChange(apply)
  const state = auth.getState()
  apply(state)
  recoverMeetings()
    // a move to the trash that a crash cut off ends here too
    .then(() => library.trash.list())
    .catch(error => console.warn('[Recovery] recoverOrphanedPartials failed:', error))
  if (state.signedIn && state.userId) {
    const userId = state.userId
    servicesReady
      .then(() => keys.ensureServerKeys(auth.getClient(), userId))
      .catch(error => console.error('[E2EE] ensureServerKeys failed:', error.message))
  }
}

function pageAnswers({
  hosts,
  endpoints,
  settings,
  mediaFolders,
}: Services): Parameters<Desktop['serve']>[0] {
  const policy = contentSecurityPolicy(hosts, false, endpoints.cspConnectExtra)
  const profileFolder = process.env.PELLWYN_USERDATA_DIR
  const facts = { platform: process.platform, appVersion: version, profileFolder, webBase: hosts.webBase }
  return {
    pageHeaders: () => ({ 'Content-Security-Policy': policy }),
    pageEnvironment: window => ({
      ...pageEnvironment(window.options.pageArguments ?? [], facts),
      theme: settings.get('theme'),
      transcriptFontSize: settings.get('transcriptFontSize'),
    }),
    localFile: (encodedPath, range) =>
      serveLocalMedia(encodedPath, range, {
        folders: mediaFolders,
        isPickedImportFile: () => false,
      }),
  }
}
