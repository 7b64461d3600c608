import type { VaultStore } from '../common/identity/vault-store.ts'
import { listener, request } from './contract.ts'

export const vault = {
  get: request<[], VaultStore>(),
  ask: request<[unknown], unknown>(),
  cancel: request<[unknown], unknown>(),
  onDelta: listener<unknown>(),
  applyEdit: request<[operations: Array<{ op: string; [field: string]: unknown }>], VaultStore>(),
  createFromText: request<[unknown], unknown>(),
  transcribeVoiceNote: request<[unknown, unknown], unknown>(),
  cleanupScan: request<[], unknown>(),
  cleanupApply: request<[unknown], unknown>(),
  undoLast: request<[], unknown>(),
  smartNote: request<[unknown, unknown], unknown>(),
  extractMeeting: request<[meetingId: string], unknown>(),
  rebuild: request<[], unknown>(),
  onRebuildProgress: listener<unknown>(),
}
