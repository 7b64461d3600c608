/*
 * Connects the page's settings requests to the store, checking keys and slots before they get
 * there.
 */
import type { SecretSlot } from '../../common/settings.ts'
import { messageOf } from '../../common/values.ts'
import type { Dialogs } from '../../platform/dialogs.ts'
import { type Handle, textOf } from '../basics/requests.ts'
import { mainText, notifyLanguageChange } from '../texts/main-text.ts'
import { isSlot, type SettingsStore } from './settings-store.ts'

export function registerSettingsHandlers(
  handle: Handle,
  settings: SettingsStore,
  dialogs: Dialogs,
  takeFoundIn: () => Promise<void>,
): void {
  handle('settings', {
    // A slot has to go through getApiKey, since read would return the key as it is stored,
    // possibly sealed.
    get: key => (isSlot(key) ? settings.getApiKey(key) : settings.read(textOf(key))),
    getAll: () => settings.getAll(),
    // Listeners hear of a new language only after the write has succeeded.
    set: async (key, value) => {
      await settings.write(textOf(key), value)
      if (key === 'uiLanguage') notifyLanguageChange()
    },
    setApiKey: (slot, value) => settings.setApiKey(slotOf(slot), textOf(value)),
    getApiKey: slot => settings.getApiKey(slotOf(slot)),
    hasApiKey: slot => settings.hasApiKey(slotOf(slot)),
    chooseSavePath: async () => {
      const folder = await dialogs.chooseFolder(mainText('dialog.chooseSaveLocation'))
      // Without a folder chosen, nothing is saved or searched.
      if (!folder) return folder
      await settings.set('defaultSavePath', folder)
      // The folder is saved by now, so a failed search is logged and the choice still stands.
      await takeFoundIn().catch(error =>
        console.warn('[Index] could not look for meetings:', messageOf(error)),
      )
      return folder
    },
  })
}

function slotOf(value: unknown): SecretSlot {
  if (!isSlot(value)) throw new Error(mainText('errors.invalidRequest'))
  return value
}
