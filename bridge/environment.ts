/** Names of the services that get the user's audio and text. */
export type DataReceivers = {
  /** With a key from Settings. */
  ownSpeech: string
  ownModel: string
  /** Until the user enters a key, as the local services were told when Tavrine was started. */
  startSpeech?: string
  startBackupSpeech?: string
  startModel?: string
}

/** The fixed values a page finds beside the namespaces. */
export interface PageEnvironment {
  platform: string
  appVersion: string
  tavrineEnv: 'test' | 'production'
  /** A profile for a test or a trial: no tours, no first-run notes, nothing counted. */
  isEphemeralProfile: boolean
  /** Another one at each start of the application; its windows may close and open again meanwhile. */
  launchId: string
  webBase: string
  dataReceivers: DataReceivers
}

const TEST_SWITCH = '--tavrine-env=test'
const WEB_BASE_SWITCH = '--tavrine-web-base='

/** The switches of the application's own start that its main window's page gets to see. */
export function pageSwitches(args: readonly string[]): string[] {
  return args.filter(arg => arg === TEST_SWITCH || arg.startsWith(WEB_BASE_SWITCH))
}

export function pageEnvironment(
  pageArguments: readonly string[],
  facts: Pick<PageEnvironment, 'platform' | 'appVersion' | 'launchId' | 'webBase' | 'dataReceivers'> & {
    profileFolder: string | undefined
  },
): PageEnvironment {
  const given = pageArguments.find(arg => arg.startsWith(WEB_BASE_SWITCH))?.slice(WEB_BASE_SWITCH.length)
  return {
    platform: facts.platform,
    appVersion: facts.appVersion,
    tavrineEnv: pageArguments.includes(TEST_SWITCH) ? 'test' : 'production',
    isEphemeralProfile: Boolean(facts.profileFolder),
    launchId: facts.launchId,
    webBase: given || facts.webBase,
    dataReceivers: facts.dataReceivers,
  }
}
