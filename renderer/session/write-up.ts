import { bridge } from '../bridge/pellwyn.ts'
import { resultOrNull } from '../bridge/result.ts'
import { writeSummary } from '../review/summary-writing.ts'
import { reloadMeetings } from '../store/meeting-list.ts'

/** Gives a new meeting its title and summary, then lets the memory read it. None of it is waited for. */
export function writeUpMeeting(meetingId: string): void {
  void writeTitle(meetingId).catch(error => console.error('Background auto-title failed:', error))
  void writeSummary(meetingId).then(async () => {
    await announceChange(meetingId)
    await rememberMeeting(meetingId)
  })
}

async function writeTitle(meetingId: string): Promise<void> {
  const result = await bridge()?.summary.title(meetingId)
  if (result?.success && result.data) await announceChange(meetingId)
}

async function rememberMeeting(meetingId: string): Promise<void> {
  const result = await resultOrNull(bridge()?.vault.extractMeeting(meetingId))
  if (result && !result.success) console.error('Background Vault extraction failed:', result.error)
}

/** The list shows the meeting as it is now, and so does the page that has it open. */
async function announceChange(id: string): Promise<void> {
  await reloadMeetings()
  window.dispatchEvent(new CustomEvent('pellwyn:meeting-updated', { detail: { id } }))
}
