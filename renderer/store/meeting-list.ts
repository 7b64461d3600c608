import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { accountGuard, useAccountId } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { useMeetingStore } from './meeting-store.ts'

/** Shows the account's meetings as they are now; a failed request leaves the list as it was. */
export async function reloadMeetings(): Promise<void> {
  const isSameAccount = accountGuard()
  const result = await resultOf(bridge()?.files.getMeetingsList())
  if (!isSameAccount() || !result.success || !result.data) return
  useMeetingStore.getState().setMeetings(result.data as MeetingIndexEntry[])
  useMeetingStore.setState({ meetingsOf: useAccountId.getState() })
}
