import type { IpcResult } from '../../bridge/contract.ts'
import type { ShareImportResult } from '../../common/share.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'

/** Takes the meeting behind a share link into the user's own and opens it. */
export async function openSharedMeeting(link: string): Promise<IpcResult<ShareImportResult>> {
  const result = await resultOf(bridge()?.share.import(link.trim()))
  if (!result.success) return result
  await reloadMeetings()
  useMeetingStore.getState().openMeetingReview(result.data.meetingId, 'home')
  return result
}
