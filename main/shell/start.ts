/*
 * Starts the application and ends it. `startApp` opens the logs, creates the services, joins them
 * to the account, the requests and the pages, and only then runs their `start` hooks and shows the
 * window. What can wait is left to `startDeferred` a second later. Closed windows, the desktop and
 * signals all end the application through the same `quit`, and a later start of the program
 * reaches this one through the returned `secondStart`.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { pageEnvironment } from '../../bridge/environment.ts'
import { APP_URL_SCHEME } from '../../common/auth.ts'
import { messageOf } from '../../common/values.ts'
import { findBrowser, noWindowMessage } from '../../platform/browser/browser-program.ts'
import type { Desktop } from '../../platform/desktop.ts'
import type { Folders } from '../../platform/folders.ts'
import { systemLocale } from '../../platform/languages.ts'
import { Power } from '../../platform/power.ts'
import { endInstance } from '../../platform/single-instance.ts'
import { version } from '../basics/build.ts'
import { logError, openErrorLog } from '../basics/error-log.ts'
import { inBackground } from '../basics/in-background.ts'
import { createHandle } from '../basics/requests.ts'
import { quitAll, runHook } from '../basics/subsystem.ts'
import { startDailyLog } from '../logs/daily-log.ts'
import { dataReceivers } from '../settings/data-receivers.ts'
import { interfaceLanguage } from '../texts/interface-language.ts'
import { setLanguageProvider } from '../texts/main-text.ts'
import { contentSecurityPolicy } from './content-policy.ts'
import { DeepLinks } from './deep-links.ts'
import { serveLocalMedia } from './local-media.ts'
import type { OutsideServices } from './local-services.ts'
import { createServices, type Services } from './services.ts'
import { openLinks, renewLoginItem } from './start-at-login.ts'
import { StartError } from './start-error.ts'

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
  outside: OutsideServices,
): Promise<Running> {
  startDailyLog(folders.logs, Boolean(process.env.PELLWYN_DEVTOOLS_PORT))
  openErrorLog(join(folders.userData, 'error-logs'))
  // a forgotten failure anywhere must not end a running recording
  process.on('unhandledRejection', error => logError('main', messageOf(error), error))

  const services = await createServices(folders, outside, desktop, args)
  const { settings, accounts, account, windows, subsystems, dictation } = services
  setLanguageProvider(() => interfaceLanguage(settings, systemLocale))

  // subscribed before the handlers, so that pages hear of a change when every service has switched
  for (const { followAccount } of subsystems) if (followAccount) account.follow(followAccount)
  accounts.auth.onChange(state => account.set(state))
  // Later changes come through the listener; the present state is handed over by hand, after the
  // subsystems follow the account, so that they hear of it too.
  account.set(accounts.auth.getState())

  const handle = createHandle(desktop.messages)
  for (const subsystem of subsystems) subsystem.registerHandlers?.(handle)
  // By now the handlers are registered, so that the first page's requests find them.
  desktop.serve(pageAnswers(services))
  runHook(subsystems, 'start')

  let ending: Promise<never> | undefined
  // The subsystems quit while the desktop still runs, and the process ends after both. As
  // `process.exit` doesn't return, whoever awaits this doesn't go on after it.
  const end = async () => {
    endInstance()
    await quitAll(subsystems)
    await desktop.stop()
    return process.exit()
  }
  // A second call finds `ending` set and starts nothing, so the subsystems quit once even if a
  // signal follows the closing of the window.
  const quit = () => {
    ending ??= end()
  }
  desktop.on('allWindowsClosed', () => {
    if (process.platform !== 'darwin' && !dictation.keepRunningWithoutWindows()) quit()
  })
  desktop.on('quitRequested', quit)
  // `once` takes the listener off after the first signal, so a second Ctrl+C gets Node's default
  // and ends even a quit that hangs.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, quit)
  // a recording goes on when the terminal that we were started from closes
  process.on('SIGHUP', () => {})

  const shown = dictation.launchedInBackground(args) ? Promise.resolve() : windows.showMainWindow()
  // When no quit is under way, `ending` is undefined and the failure goes on as a `StartError`.
  // During a quit, the wait lasts until the process exits, and no error is told of a window closed
  // on purpose.
  await shown.catch(async error => {
    // the end of the application closes a window that is still opening
    await ending
    throw new StartError(noWindowMessage(findBrowser() ?? '', error.message))
  })

  const links = new DeepLinks({
    ...accounts,
    scheme: APP_URL_SCHEME,
    isUnlocked: () => accounts.keys.isUnlocked(),
    pullAll: services.pullAll,
    funnel: services.usage.funnel,
    showMainWindow: () => windows.showMainWindow(),
    sendToMainWindow: windows.sendToMainWindow,
    uiLanguage: () => settings.get('uiLanguage'),
  })
  await links.start(args)
  // what nobody sees yet must not hold up the first page
  setTimeout(() => startDeferred(services), LATER_MS)
  return {
    // The window comes up whatever was handed over, and a link among the arguments is then
    // followed. Neither is awaited, so an uncaught failure ends in the log of unhandled
    // rejections.
    secondStart: given => {
      void windows.showMainWindow()
      const link = links.linkAmong(given)
      if (link) void links.handleDeepLink(link)
    },
  }
}

function startDeferred({ windows, subsystems }: Services): void {
  inBackground('windows', 'the floating bar could not be created', () => windows.createFloatingWindow())
  runHook(subsystems, 'startDeferred')

  const power = new Power()
  power.on('suspend', () => console.log('[Power] System suspending'))
  power.on('resume', () => {
    console.log('[Power] System resumed — recovering audio pipeline')
    runHook(subsystems, 'resume')
  })
  power.start()

  openLinks(APP_URL_SCHEME)
  inBackground('windows', 'the login item could not be renewed', renewLoginItem)
}

function pageAnswers({
  hosts,
  endpoints,
  settings,
  mediaFolders,
  fileImport,
}: Services): Parameters<Desktop['serve']>[0] {
  // Policy and facts are made once, so the pages of one run share the same `launchId`.
  const policy = contentSecurityPolicy(hosts, false, endpoints.cspConnectExtra)
  const profileFolder = process.env.PELLWYN_USERDATA_DIR
  const facts = {
    platform: process.platform,
    appVersion: version,
    profileFolder,
    launchId: randomUUID(),
    webBase: hosts.webBase,
    dataReceivers: dataReceivers(endpoints),
  }
  return {
    pageHeaders: () => ({ 'Content-Security-Policy': policy }),
    // Theme and font size are read at each call, so a page opened later gets the present values;
    // they stand last and win over facts of the same name.
    pageEnvironment: window => ({
      ...pageEnvironment(window.options.pageArguments ?? [], facts),
      theme: settings.get('theme'),
      transcriptFontSize: settings.get('transcriptFontSize'),
    }),
    localFile: (encodedPath, range) =>
      serveLocalMedia(encodedPath, range, {
        folders: mediaFolders,
        isPickedImportFile: fileImport.isPickedImportFile,
      }),
  }
}
