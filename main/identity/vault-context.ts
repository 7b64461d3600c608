import type { MeetingSource } from './meeting-summaries.ts'
import type { VaultModel } from './model/vault-model.ts'
import type { VaultManager } from './vault-manager.ts'

/** What the features on top of the identity store work with. */
export interface VaultContext {
  vault: VaultManager
  model: VaultModel
  library: MeetingSource
}
