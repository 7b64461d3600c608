import { join } from 'node:path'
import { APP_URL_SCHEME } from '../../common/auth.ts'
import { Dialogs } from '../../platform/dialogs.ts'
import type { Folders } from '../../platform/folders.ts'
import { systemLocale } from '../../platform/languages.ts'
import { openOutside } from '../../platform/outside.ts'
import { SecureStorage, systemKeyRing } from '../../platform/secure-storage.ts'
import { createAccountServices } from '../accounts/account-services.ts'
import { serviceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import { defaultSaveFolder, SettingsStore } from '../settings/settings-store.ts'
import { version } from './build.ts'

/** Every long-lived object of the main process, created once and in this order. */
export async function createServices(folders: Folders, hosts: ServiceHosts) {
  const endpoints = serviceEndpoints(hosts)
  const defaultSave = defaultSaveFolder(folders.documents)
  const secureStorage = new SecureStorage(() => systemKeyRing('Tavrine', folders.userData))
  const settings = await SettingsStore.open(folders.userData, defaultSave, secureStorage)

  const accounts = createAccountServices({
    userData: folders.userData,
    secureStorage,
    hosts,
    endpoints,
    version,
    locale: systemLocale,
    scheme: APP_URL_SCHEME,
    openOutside,
  })

  return {
    folders: { ...folders, defaultSave, errorLogs: join(folders.userData, 'error-logs') },
    hosts,
    endpoints,
    settings,
    dialogs: new Dialogs(),
    accounts,
    /** Meetings live on this computer only until they can be synchronised. */
    pullAll: async () => ({ pulled: 0, total: 0 }),
  }
}

export type Services = Awaited<ReturnType<typeof createServices>>
