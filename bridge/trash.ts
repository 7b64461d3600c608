import { request } from './contract.ts'

/** A meeting that was deleted on another device and can still be brought back on this one. */
export interface TrashListItem {
  id: string
  title: string
  date: string
  trashed_at: string
  expires_at: string
  days_left: number
}

export const trash = {
  list: request<[], TrashListItem[]>(),
  restore: request<[meetingId: string]>(),
}
