import { listener, request } from './contract.ts'

/** How many of the account's cloud meetings were new to this computer. */
export interface PullResult {
  pulled: number
  total: number
}

export interface MediaSyncCounts {
  uploaded: number
  downloaded: number
}

export const sync = {
  pullNow: request<[], PullResult>(),
  onPulled: listener<{ pulled: number }>(),
  onRecordings: listener<MediaSyncCounts>(),
  onPushed: listener<{ meetingId: string }>(),
  onUpdated: listener<{ ids: string[] }>(),
  onRemovedElsewhere: listener<{ ids: string[] }>(),
}
