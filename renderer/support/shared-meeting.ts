import type { IpcResult } from '../../bridge/contract.ts'
import { answerOf } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'

export interface ImportedMeeting {
  meetingId: string
  alreadyImported: boolean
  attribution: { self: number; linked: number; created: number }
}

/** Takes the meeting behind a share link into the user's own and opens it. */
export async function openSharedMeeting(link: string): Promise<IpcResult<ImportedMeeting>> {
  const answer = (await answerOf(bridge()?.share.import(link.trim()))) as IpcResult<ImportedMeeting>
  if (!answer.success || !answer.data) return answer.success ? { success: false } : answer
  await reloadMeetings()
  useMeetingStore.getState().openMeetingReview(answer.data.meetingId, 'home')
  return answer
}
