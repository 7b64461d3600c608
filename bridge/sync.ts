import { listener, request } from './contract.ts'

/** How many of the account's cloud meetings were new to this computer. */
export interface PullResult {
  pulled: number
  total: number
}

export const sync = {
  pullNow: request<[], PullResult>(),
  onPulled: listener<unknown>(),
  onRecordings: listener<unknown>(),
  onUpdated: listener<{ ids: string[] }>(),
  onRemovedElsewhere: listener<unknown>(),
}
