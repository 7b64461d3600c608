import type { HomeAnswer, VaultAskRequest } from '../common/home-chat.ts'
import type { VaultOp } from '../common/identity/vault-op.ts'
import type { VaultEntityKind, VaultStore } from '../common/identity/vault-store.ts'
import { type ByteSource, listener, request } from './contract.ts'

export interface RemovalCandidate {
  id: string
  name: string
  kind: VaultEntityKind
  reason: string
}

type WithStore<T> = T & { store: VaultStore }

export const vault = {
  get: request<[], VaultStore>(),
  ask: request<[VaultAskRequest], WithStore<HomeAnswer>>(),
  /** False when no such question is being answered. */
  cancel: request<[requestId: string], boolean>(),
  onDelta: listener<{ requestId: string; delta: string }>(),
  applyEdit: request<[operations: VaultOp[]], VaultStore>(),
  /** Saves nothing while a name is `unclear`, because several contacts have it. */
  createFromText: request<
    [text: string],
    WithStore<{ appliedOps: number; savedOps: VaultOp[]; unclear: string[] }>
  >(),
  /** The samples are 32-bit floats, mono, at 16 kHz. */
  transcribeVoiceNote: request<[samples: ByteSource, language?: string], string>(),
  cleanupScan: request<[], RemovalCandidate[]>(),
  cleanupApply: request<[entityIds: string[]], WithStore<{ removed: string[] }>>(),
  /** Takes back the last clean-up or entry note; null when there is none. */
  undoLast: request<[], VaultStore | null>(),
  smartNote: request<[entity: string, note: string], WithStore<{ changes: string[]; savedOps: VaultOp[] }>>(),
  extractMeeting: request<[meetingId: string], VaultStore>(),
  rebuild: request<[], VaultStore>(),
  onRebuildProgress: listener<{ done: number; total: number }>(),
}
