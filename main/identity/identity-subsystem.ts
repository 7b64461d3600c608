import type { KeyService } from '../accounts/keys/key-service.ts'
import type { LlmGateway } from '../ai/llm-gateway.ts'
import { inBackground } from '../basics/in-background.ts'
import { type Handle, textOf } from '../basics/requests.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { ChatHistoryStore } from './home-chat/chat-history-store.ts'
import { HomeChat } from './home-chat/home-chat.ts'
import { MeetingExtraction } from './learning/meeting-extraction.ts'
import { SpeakerBackfill } from './learning/speaker-backfill.ts'
import type { MeetingSource } from './meeting-summaries.ts'
import { createVaultModel } from './model/vault-model.ts'
import type { VaultManager } from './vault-manager.ts'
import { registerVaultHandlers, type VaultServices } from './vault-requests.ts'

interface IdentityDeps extends Pick<VaultServices, 'transcribe' | 'sendToMainWindow'> {
  userData: string
  vault: VaultManager
  recordings: MeetingSource
  gateway: LlmGateway
  settings: Pick<SettingsStore, 'get'>
  keys: Pick<KeyService, 'isUnlocked'>
  /** Subscribes to the end of a pull of the cloud's meetings and contacts. */
  onCaughtUp: (listener: () => void) => void
}

export function createIdentitySubsystem(deps: IdentityDeps) {
  const { userData, vault, recordings, gateway, settings, keys, onCaughtUp, transcribe, sendToMainWindow } =
    deps
  const context = { vault, library: recordings, model: createVaultModel(gateway, settings) }
  const homeChat = new HomeChat(context)
  const extraction = new MeetingExtraction(context)
  const backfill = new SpeakerBackfill(context, userData)
  const chats = new ChatHistoryStore(userData, vault.account)
  // the back-fill runs only once, so the meetings of other devices must be here first; and their contacts,
  // or its new ones would undo what was renamed, hidden or erased there
  onCaughtUp(() => {
    if (keys.isUnlocked())
      inBackground('vault', 'speaker backfill failed', () => backfill.backfillMissingSpeakersOnce())
  })
  return {
    chats,
    extraction,
    registerHandlers: (handle: Handle) => {
      registerVaultHandlers(handle, { context, homeChat, extraction, transcribe, sendToMainWindow })
      handle('chats', {
        list: () => chats.list(),
        get: id => chats.get(textOf(id)),
        save: (conversation, read) => chats.upsert(conversation, read),
        delete: id => chats.remove(textOf(id)),
      })
    },
    // loaded ahead, so that the user's own name is at hand
    followAccount: () => inBackground('vault', 'loading failed', () => vault.getStore()),
    pageLost: () => homeChat.cancelAll(),
    quit: () => Promise.all([vault.idle(), chats.idle()]),
  }
}
