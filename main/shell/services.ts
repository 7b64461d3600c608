import { join } from 'node:path'
import { Dialogs } from '../../platform/dialogs.ts'
import type { Folders } from '../../platform/folders.ts'
import { SecureStorage, systemKeyRing } from '../../platform/secure-storage.ts'
import { type ServiceHosts, serviceEndpoints } from '../settings/service-endpoints.ts'
import { defaultSaveFolder, SettingsStore } from '../settings/settings-store.ts'

/** Every long-lived object of the main process, created once and in this order. */
export async function createServices(folders: Folders, hosts: ServiceHosts) {
  const secureStorage = new SecureStorage(() => systemKeyRing('Tavrine', folders.userData))
  const defaultSave = defaultSaveFolder(folders.documents)
  const settings = await SettingsStore.open(folders.userData, defaultSave, secureStorage)
  return {
    folders: { ...folders, defaultSave, errorLogs: join(folders.userData, 'error-logs') },
    hosts,
    endpoints: serviceEndpoints(hosts),
    secureStorage,
    settings,
    dialogs: new Dialogs(),
  }
}

export type Services = Awaited<ReturnType<typeof createServices>>
