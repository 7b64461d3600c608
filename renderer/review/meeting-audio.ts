import type { MeetingData } from '../../common/meeting.ts'
import { localFileAddress } from '../bridge/local-file.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'

export async function loadMeetingData(meetingId: string): Promise<MeetingData | null> {
  const result = await resultOf(bridge()?.files.getMeetingData(meetingId))
  return result.success ? (result.data ?? null) : null
}

/** Where the page can fetch a meeting's recording; one that is only in the cloud is downloaded first. */
export async function meetingAudioUrl(
  meetingId: string,
  data: Pick<MeetingData, 'audio_path' | 'metadata'>,
): Promise<string | null> {
  if (data.audio_path) return localFileAddress(data.audio_path)
  const cloudUrl = data.metadata.audio_url
  if (!cloudUrl) return null
  const local = await resultOf(bridge()?.files.ensureCloudAudio(meetingId))
  if (local.success && local.data) return localFileAddress(local.data)
  // only the main process can open an encrypted one
  return cloudUrl.split('?')[0]?.endsWith('.tve') ? null : cloudUrl
}
