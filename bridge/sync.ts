import { listener, request } from './contract.ts'

export const sync = {
  pullNow: request<[], unknown>(),
  onPulled: listener<unknown>(),
  onRecordings: listener<unknown>(),
  onUpdated: listener<unknown>(),
  onRemovedElsewhere: listener<unknown>(),
}
