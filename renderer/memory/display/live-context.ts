/*
 * Prepares what the memory is asked during a live meeting: an excerpt of the latest speech, the
 * known entities behind the speakers, and whether the user has to choose the project. The
 * functions that do so work only on their arguments; the check for a live meeting on screen reads
 * the meeting store.
 */
import type { Utterance } from '../../../common/meeting.ts'
import { type ResolvedParticipant, useMeetingStore } from '../../store/meeting-store.ts'

const liveExcerptSeconds = 120
const liveExcerptMaxChars = 4000
export const liveContextRefreshMs = 90_000
export const LIVE_CONTEXT_REFRESH_LINES = 20

/** What was said last, for the memory to look things up by. */
export function recentTranscriptExcerpt(
  utterances: readonly Utterance[],
  speakerLabel: (speakerId: number) => string,
): string {
  // Only an explicit false marks a line as unfinished; a line without the flag is kept.
  const lines = utterances.filter(line => line.is_final !== false && line.text.trim())
  // Measured back from the start of the last line, not from the clock, so a silence doesn't empty
  // the excerpt: a last line at 500 s keeps those from 380 s on. The length limit then cuts from
  // the front, possibly within a line, to keep the newest words.
  const from = (lines.at(-1)?.start ?? 0) - liveExcerptSeconds
  return lines
    .filter(line => line.start >= from)
    .map(line => `${speakerLabel(line.speaker_id)}: ${line.text.trim()}`)
    .join('\n')
    .slice(-liveExcerptMaxChars)
}

export function speakerEntityLinks(
  participants: ReadonlyMap<number, ResolvedParticipant>,
): Array<{ speakerId: number; entityId: string }> {
  // Sorted by speaker, so the same links give the same list whatever the order of the map.
  return [...participants]
    .flatMap(([speakerId, { entityId }]) => (entityId ? { speakerId, entityId } : []))
    .sort((a, b) => a.speakerId - b.speakerId)
}

/** Whether the two best guesses are too close to pick one for the user. */
export function needsProjectChooser(
  [first, second]: ReadonlyArray<{ score: number }>,
  pinned: string | boolean | null | undefined,
): boolean {
  if (pinned || !first || !second) return false
  // in floating point, 0.62 - 0.52 is just under 0.1
  return first.score - second.score < 0.1 - 1e-9
}

export function useIsLiveMeetingOnScreen(): boolean {
  return useMeetingStore(isLiveMeetingOnScreen)
}

function isLiveMeetingOnScreen(): boolean {
  const { currentView, state } = useMeetingStore.getState()
  return currentView === 'meeting' && state === 'recording'
}
