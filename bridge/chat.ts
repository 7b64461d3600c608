import { listener, request } from './contract.ts'

export const chat = {
  ask: request<[unknown], unknown>(),
  cancel: request<[unknown], unknown>(),
  onDelta: listener<unknown>(),
  load: request<[unknown], unknown>(),
  save: request<[unknown, unknown], unknown>(),
  suggest: request<[context: unknown], unknown, [{ context: unknown }]>(undefined, context => [{ context }]),
  onHistoryPassages: listener<unknown>(),
  lookupStart: request<[unknown], unknown>(),
  lookupCancel: request<[unknown], unknown>(),
  onLookup: listener<unknown>(),
}
