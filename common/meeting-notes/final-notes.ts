import type { MeetingNotes } from '../meeting.ts'

/** Below this many characters of transcript, a meeting without any notes gets them only when the user asks. */
const NOTES_MIN_CHARS = 2500

/** Notes that were begun during the meeting end where it stood then. */
export function areUnfinished(notes: MeetingNotes | null): boolean {
  return notes?.source === 'live'
}

/** Whether a meeting that is over gets its final notes unasked. */
export function lacksFinalNotes(
  notes: MeetingNotes | null,
  lines: ReadonlyArray<{ text?: string }>,
): boolean {
  if (notes?.sections.length) return areUnfinished(notes)
  return lines.reduce((sum, { text }) => sum + (text?.length ?? 0), 0) >= NOTES_MIN_CHARS
}
