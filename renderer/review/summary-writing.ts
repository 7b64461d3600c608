import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { type SummaryState, useSummaries } from '../store/summaries.ts'
import type { TextKey } from '../texts/dictionary.ts'
import { refusalText } from '../texts/refusal.ts'
import { generateMeetingNotes } from './notes-writing.ts'
import { updateCopy } from './reviewed-meeting.ts'

/** Writes the summary, and a title unless the user gave one. */
export async function writeSummary(meetingId: string): Promise<void> {
  if (useSummaries.getState()[meetingId]?.writing) return
  await request(meetingId, 'generate', 'failures.summary')
  await reloadMeetings()
  const title = useMeetingStore.getState().meetings.find(({ id }) => id === meetingId)?.title
  if (title) updateCopy(meetingId, ({ metadata }) => ({ metadata: { ...metadata, title } }))
}

/** Writes the summary again and leaves the title. */
export function rewriteSummary(meetingId: string): Promise<void> {
  return request(meetingId, 'regenerate', 'failures.summary')
}

/** After a change of speakers or lines. */
export async function refreshSummaryAfterChange(
  meetingId: string,
  { withNotes = false } = {},
): Promise<void> {
  const failure = withNotes ? 'failures.summary' : 'failures.summaryAfterRename'
  await request(meetingId, 'regenerate', failure)
  if (withNotes) void generateMeetingNotes(meetingId, true)
}

/** The last request of each meeting. They take turns, so that the newest names are written last. */
const requests = new Map<string, Promise<void>>()

function request(meetingId: string, how: 'generate' | 'regenerate', failure: TextKey): Promise<void> {
  const set = (state: SummaryState) => useSummaries.setState({ [meetingId]: state })
  set({ writing: true, error: null })
  const turn: Promise<void> = (requests.get(meetingId) ?? Promise.resolve()).then(async () => {
    const isLast = () => requests.get(meetingId) === turn
    if (how === 'regenerate' && !isLast()) return
    const result = await resultOf(bridge()?.summary[how](meetingId))
    const summary = result.success && result.data
    if (summary) updateCopy(meetingId, () => ({ summary }))
    if (!isLast()) return
    requests.delete(meetingId)
    set({ writing: false, error: summary ? null : refusalText(failure, result) })
  })
  requests.set(meetingId, turn)
  return turn
}

/** What failed when the meeting was last open is no news. */
export function forgetSummaryError(meetingId: string): void {
  const state = useSummaries.getState()[meetingId]
  if (state?.error) useSummaries.setState({ [meetingId]: { ...state, error: null } })
}
