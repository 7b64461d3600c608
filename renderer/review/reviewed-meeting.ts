import { create } from 'zustand'
import type { IpcResult } from '../../bridge/contract.ts'
import type { MeetingData } from '../../common/meeting.ts'
import type { MeetingText } from '../../common/transcript/meeting-text.ts'
import { resetOnAccountChange } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { failureReason } from '../texts/refusal.ts'

export interface Outcome {
  text: string
  failed: boolean
}

interface Review {
  meetingId: string | null
  /** The page's copy of the stored meeting; corrections show in it while they are being stored. */
  meeting: MeetingText | null
  loading: boolean
  /** Why there is no meeting to show, where that is known. */
  problem: string
  /** What came of the last correction of the transcript. */
  outcome: Outcome | null
}

const nothing: Review = { meetingId: null, meeting: null, loading: false, problem: '', outcome: null }

/** The one meeting that the review page shows. Requests outlive the page, so only the functions below write here. */
export const useReview = create<Review>()(() => nothing)

/** Counts the changes of the copy: files read before one must not undo it on the screen. */
let changes = 0
let writing: Promise<unknown> = Promise.resolve()

export async function openMeeting(meetingId: string | null): Promise<void> {
  useReview.setState({ ...nothing, meetingId, loading: meetingId !== null })
  if (meetingId) await loadReviewMeeting(meetingId)
}

/** Reads the meeting again; the earlier copy stays on the screen until the new one is here. */
export async function loadReviewMeeting(meetingId: string): Promise<void> {
  await writing
  if (!isShown(meetingId)) return
  const changesBefore = changes
  const result = await resultOf(bridge()?.files.getMeetingText(meetingId))
  if (!isShown(meetingId)) return
  if (changes !== changesBefore) return loadReviewMeeting(meetingId)
  const meeting = result.success && result.data
  const problem = result.success ? '' : failureReason(result)
  useReview.setState(meeting ? { meeting, loading: false } : { loading: false, problem })
}

/** Does nothing once the page has gone on to another meeting. */
export function updateCopy(meetingId: string, change: (copy: MeetingData) => Partial<MeetingData>): void {
  const { meeting } = useReview.getState()
  if (!meeting || !isShown(meetingId)) return
  changes += 1
  useReview.setState({ meeting: { ...meeting, ...change(meeting) } })
}

/** Shows a change while the library stores it, and the earlier state again when it is refused. */
export async function storeChange(
  fields: Partial<MeetingData>,
  request: Promise<IpcResult> | undefined,
): Promise<IpcResult> {
  const { meetingId, meeting } = useReview.getState()
  if (!meetingId || !meeting) return { success: false }
  updateCopy(meetingId, () => fields)
  const changesSoFar = changes
  const stored = resultOf(request)
  writing = Promise.all([writing, stored])
  const result = await stored
  if (!result.success && isShown(meetingId)) {
    if (changes === changesSoFar) updateCopy(meetingId, () => meeting)
    // where more was corrected meanwhile, the library knows what holds
    void loadReviewMeeting(meetingId)
  }
  return result
}

export function showOutcome(meetingId: string, outcome: Outcome | null): void {
  if (isShown(meetingId)) useReview.setState({ outcome })
}

export function isShown(meetingId: string): boolean {
  return useReview.getState().meetingId === meetingId
}

resetOnAccountChange(useReview)
