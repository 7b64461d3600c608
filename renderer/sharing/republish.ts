import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { republishOptions } from './share-rules.ts'

/** Brings a shared copy up to date with the meeting; the earlier copy stays when that fails. */
export async function republishShare(meetingId: string): Promise<void> {
  const share = await resultOf(bridge()?.share.get(meetingId))
  const options = share.success && republishOptions(share.data ?? null)
  if (options) await resultOf(bridge()?.share.create(meetingId, options))
}
