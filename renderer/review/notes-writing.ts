import { create } from 'zustand'
import { accountGuard, resetOnAccountChange } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { refusalText } from '../texts/refusal.ts'
import { updateCopy } from './reviewed-meeting.ts'

/** By meeting: one's notes may still be written while the user reads another. */
export const useNotesWriting = create<Record<string, 'writing' | { error: string } | undefined>>()(() => ({}))
resetOnAccountChange(useNotesWriting)

/** Meetings whose notes have to be written again: their lines changed during a pass. */
const outdated = new Set<string>()

/** Without `force`, notes that have had their final pass come back as they are. */
export async function generateMeetingNotes(meetingId: string, force = false): Promise<void> {
  if (useNotesWriting.getState()[meetingId] === 'writing') {
    if (force) outdated.add(meetingId)
    return
  }
  const isSameAccount = accountGuard()
  useNotesWriting.setState({ [meetingId]: 'writing' })
  const result = await resultOf(bridge()?.notes.generate(meetingId, { force }))
  const isOutdated = outdated.delete(meetingId)
  if (!isSameAccount()) return
  const notes = result.success && result.data
  if (notes) updateCopy(meetingId, () => ({ notes }))
  useNotesWriting.setState({
    [meetingId]: notes ? undefined : { error: refusalText('review.notesFailed', result) },
  })
  if (isOutdated) await generateMeetingNotes(meetingId, true)
}
