import { listener, request } from './contract.ts'

export const vault = {
  get: request<[], unknown>(),
  ask: request<[unknown], unknown>(),
  cancel: request<[unknown], unknown>(),
  onDelta: listener<unknown>(),
  applyEdit: request<[unknown], unknown>(),
  createFromText: request<[unknown], unknown>(),
  transcribeVoiceNote: request<[unknown, unknown], unknown>(),
  cleanupScan: request<[], unknown>(),
  cleanupApply: request<[unknown], unknown>(),
  undoLast: request<[], unknown>(),
  smartNote: request<[unknown, unknown], unknown>(),
  extractMeeting: request<[unknown], unknown>(),
  rebuild: request<[], unknown>(),
  onRebuildProgress: listener<unknown>(),
}
