import { listener, request } from './contract.ts'

export const diarize = {
  reprocess: request<
    [unknown, unknown, unknown, unknown, unknown, unknown, unknown, unknown, unknown],
    unknown
  >(),
  splitRemotes: request<[unknown], unknown>(),
  ultra: request<[unknown, unknown], unknown>(),
  onUltraProgress: listener<unknown, 'diarize:ultra-progress'>('diarize:ultra-progress'),
}
