import type { AppView } from '../store/meeting-store.ts'
import type { TextKey } from '../texts/dictionary.ts'

interface StopOutcome {
  /** The meeting is safe in the library: the copies kept against a crash can go. */
  discardTemps: boolean
  runFollowUps: boolean
  /** The recording is over, and its copies wait for the next recovery. */
  releaseActive: boolean
  toast: TextKey | null
  selectMeetingId: string | null
  view: AppView | null
}

export function planStopOutcome({
  meetingId,
  savedOk,
  stillOnStopView,
  failed = false,
}: {
  meetingId: string | null
  savedOk: boolean
  stillOnStopView: boolean
  failed?: boolean
}): StopOutcome {
  if (meetingId && savedOk && !failed) {
    return {
      discardTemps: true,
      runFollowUps: true,
      releaseActive: false,
      toast: null,
      selectMeetingId: meetingId,
      view: stillOnStopView ? 'review' : null,
    }
  }
  const isLeftForRecovery = meetingId !== null && !savedOk
  return {
    discardTemps: false,
    runFollowUps: false,
    releaseActive: meetingId !== null,
    toast: isLeftForRecovery ? (failed ? 'capture.stopFailed' : 'capture.notSaved') : null,
    selectMeetingId: null,
    view: failed || stillOnStopView ? 'home' : null,
  }
}
