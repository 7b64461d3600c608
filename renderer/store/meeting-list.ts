import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { answerOf } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { useMeetingStore } from './meeting-store.ts'

/** Shows the account's meetings as they are now; a failed request leaves the list as it was. */
export async function reloadMeetings(): Promise<void> {
  const answer = await answerOf(bridge()?.files.getMeetingsList())
  if (answer.success && answer.data)
    useMeetingStore.getState().setMeetings(answer.data as MeetingIndexEntry[])
}
