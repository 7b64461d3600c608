import { join } from 'node:path'
import { pageEnvironment, pageSwitches } from '../../bridge/environment.ts'
import { PRODUCT_NAME } from '../../common/product.ts'
import { findBrowser, missingBrowserMessage, tooOldMessage } from '../../platform/browser-program.ts'
import { Desktop } from '../../platform/desktop.ts'
import type { Folders } from '../../platform/folders.ts'
import { systemLocale } from '../../platform/languages.ts'
import { Power } from '../../platform/power.ts'
import { QuitSteps } from '../../platform/quit-steps.ts'
import { registerUrlScheme } from '../../platform/url-scheme.ts'
import { startDailyLog } from '../logs/daily-log.ts'
import { openErrorLog } from '../logs/error-log.ts'
import { configuredHosts, type ServiceHosts } from '../settings/service-endpoints.ts'
import { interfaceLanguage } from '../texts/interface-language.ts'
import { setLanguageProvider } from '../texts/main-text.ts'
import { APP_URL_SCHEME, packaged, root, version } from './build.ts'
import { contentSecurityPolicy } from './content-policy.ts'
import { serveLocalMedia } from './local-media.ts'
import { startLocalServices } from './local-services.ts'
import { registerHandlers } from './register-handlers.ts'
import { createHandle } from './requests.ts'
import { createServices, type Services } from './services.ts'
import { Windows } from './windows.ts'

const MAIN_WINDOW = { width: 1200, height: 800 }

export interface Running {
  /** A later start hands its arguments over and ends. */
  secondStart: (args: string[]) => void
}

/** Reads top to bottom as what happens when the application starts. */
export async function startApp(args: string[], folders: Folders): Promise<Running> {
  const program = findBrowser()
  if (!program) throw new StartError(missingBrowserMessage())

  startDailyLog(folders.logs)
  openErrorLog(join(folders.userData, 'error-logs'))

  let services: Services | null = null
  const hostsReady = serviceHosts(folders.userData, args.includes('--control'))
  const desktop = new Desktop({
    title: PRODUCT_NAME,
    program,
    profileFolder: join(folders.userData, 'windows'),
    crashFolder: join(folders.userData, 'crashes'),
    origin: 'http://tavrine.localhost',
    pageFolder: join(root, 'dist', 'pages'),
    headless: args.includes('--headless'),
    debugPort: packaged ? undefined : process.env.PELLWYN_DEVTOOLS_PORT,
    background: '#121316',
    pageHeaders: () => pageHeaders(services),
    pageEnvironment: window => ({
      ...pageEnvironment(window.options.pageArguments ?? [], {
        platform: process.platform,
        appVersion: version,
        profileFolder: process.env.PELLWYN_USERDATA_DIR,
        webBase: services?.hosts.webBase ?? '',
      }),
    }),
    localFile: (encodedPath, range) =>
      serveLocalMedia(encodedPath, range, {
        folders: () => mediaFolders(services),
        isPickedImportFile: () => false,
      }),
  })
  await desktop.start(MAIN_WINDOW)
  console.log(`[Crash] minidumps → ${join(folders.userData, 'crashes')}`)

  services = await createServices(folders, await hostsReady)
  const { settings } = services
  setLanguageProvider(() => interfaceLanguage(settings, systemLocale))

  const windows = new Windows(desktop, pageSwitches(args), {
    activeRecordingId: () => null,
    clearActiveRecordingId: () => {},
    stopCaptures: () => {},
    recoverOrphanedPartials: async () => {},
  })
  registerHandlers(createHandle(desktop.messages), services, windows)

  const quitSteps = new QuitSteps()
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
    throw new StartError(tooOldMessage(program) ?? `The window could not be opened: ${error.message}`)
  })
  await windows.createFloatingWindow()

  const power = new Power()
  power.on('suspend', () => console.log('[Power] System suspending'))
  power.on('resume', () => console.log('[Power] System resumed — recovering audio pipeline'))
  power.start()

  // a trial profile must not take the links away from the real one
  if (!process.env.PELLWYN_USERDATA_DIR) {
    registerUrlScheme(APP_URL_SCHEME, PRODUCT_NAME, [process.execPath, join(root, 'main', 'index.ts')])
  }
  return { secondStart: () => void windows.showMainWindow() }
}

/** A start that can't go on, told in a sentence that says what helps. */
export class StartError extends Error {}

async function serviceHosts(userData: string, control: boolean): Promise<ServiceHosts> {
  return configuredHosts(packaged) ?? startLocalServices(root, join(userData, 'local-services'), control)
}

function pageHeaders(services: Services | null): Record<string, string> {
  if (!services) return {}
  const { hosts, endpoints } = services
  return { 'Content-Security-Policy': contentSecurityPolicy(hosts, false, endpoints.cspConnectExtra) }
}

function mediaFolders(services: Services | null): string[] {
  if (!services) return []
  const { settings, folders } = services
  return [settings.get('defaultSavePath'), folders.defaultSave, folders.userData]
}
