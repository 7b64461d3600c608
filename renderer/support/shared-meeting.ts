import type { IpcResult } from '../../bridge/contract.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'

export interface ImportedMeeting {
  meetingId: string
  alreadyImported: boolean
  attribution: { self: number; linked: number; created: number }
}

/** Takes the meeting behind a share link into the user's own and opens it. */
export async function openSharedMeeting(link: string): Promise<IpcResult<ImportedMeeting>> {
  const result = (await resultOf(bridge()?.share.import(link.trim()))) as IpcResult<ImportedMeeting>
  if (!result.success || !result.data) return result.success ? { success: false } : result
  await reloadMeetings()
  useMeetingStore.getState().openMeetingReview(result.data.meetingId, 'home')
  return result
}
