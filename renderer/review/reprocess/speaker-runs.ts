import { create } from 'zustand'
import type { IpcResult } from '../../../bridge/contract.ts'
import type { MeetingData, MeetingMetadata, StoredLine } from '../../../common/meeting.ts'
import type { Transcription, UltraProgress } from '../../../common/speakers/diarization.ts'
import { carrySpeakersOver } from '../../../common/speakers/speaker-continuity.ts'
import type { MeetingText } from '../../../common/transcript/meeting-text.ts'
import { isCorrected } from '../../../common/transcript/transcript-edit.ts'
import { accountGuard, resetOnAccountChange } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { decodeWhole, UnreadableRecording } from '../../capture/sound-files/decode-in-pieces.ts'
import { showToast } from '../../kit/toast.ts'
import { reloadMeetings } from '../../store/meeting-list.ts'
import type { TextKey } from '../../texts/dictionary.ts'
import { refusalText, speechProblem } from '../../texts/refusal.ts'
import { translateNow } from '../../texts/translate.ts'
import { isShown, type Outcome, showOutcome, storeChange, useReview } from '../reviewed-meeting.ts'
import { refreshSummaryAfterChange } from '../summary-writing.ts'

const MIN_REPROCESS_SAMPLES = 16_000

interface SpeakerRun {
  kind: 'automatic' | 'reprocess' | 'multiPass'
  progress?: UltraProgress
}

/** By meeting, one at a time: a run goes on while the user reads another meeting. */
export const useSpeakerRuns = create<Record<string, SpeakerRun | undefined>>()(() => ({}))
resetOnAccountChange(useSpeakerRuns)

interface RefusedRun {
  reason: TextKey
  /** Stores the transcript if the user wants it all the same. */
  accept: () => void
}

/** By meeting. */
export const useRefusedRuns = create<Record<string, RefusedRun | undefined>>()(() => ({}))
resetOnAccountChange(useRefusedRuns)

/** `work` must write nothing once `isSameAccount` is false. Its outcome is shown wherever the user is by then. */
export async function runOnce(
  meetingId: string,
  kind: SpeakerRun['kind'],
  work: (isSameAccount: () => boolean) => Promise<Outcome | null>,
): Promise<void> {
  if (useSpeakerRuns.getState()[meetingId]) return
  const isSameAccount = accountGuard()
  useSpeakerRuns.setState({ [meetingId]: { kind } })
  useRefusedRuns.setState({ [meetingId]: undefined })
  showOutcome(meetingId, null)
  try {
    const outcome = await work(isSameAccount)
    if (!outcome || !isSameAccount()) return
    if (isShown(meetingId)) showOutcome(meetingId, outcome)
    else showToast(outcome.text, outcome.failed ? 'error' : undefined)
  } finally {
    useSpeakerRuns.setState({ [meetingId]: undefined })
  }
}

export function failure(text: TextKey): Outcome {
  return { text: translateNow(text), failed: true }
}

export function speechFailure(result: { code?: string; error?: string }): Outcome | null {
  const text = speechProblem(result)
  return text === null ? null : { text, failed: true }
}

/** The recording's samples, or why it can't be processed. */
export async function samplesToProcess(audioUrl: string): Promise<Float32Array | Outcome> {
  try {
    const samples = await decodeWhole(audioUrl)
    return samples.length >= MIN_REPROCESS_SAMPLES ? samples : failure('review.audioTooShort')
  } catch (error) {
    console.warn('[AudioDecode] decode failed:', error)
    const isTooLong = error instanceof UnreadableRecording && error.reason === 'length'
    return failure(isTooLong ? 'review.audioTooLong' : 'review.audioUnreadable')
  }
}

/** The meeting as it is stored now: it may have been edited or synced during a run. */
export async function currentMeeting(meetingId: string): Promise<MeetingText | null> {
  const result = await resultOf(bridge()?.files.getMeetingText(meetingId))
  return result.success ? result.data : null
}

export function languageOf({ metadata }: MeetingData): string {
  return metadata.languages_detected?.[0] || 'multi'
}

/** Shows the new lines at once if the meeting is still on the screen, and the old ones again if they are refused. */
export async function storeTranscript(
  meetingId: string,
  { utterances, speakers }: Transcription,
  patch: Partial<MeetingMetadata>,
  current: MeetingText,
  isAccepted = false,
): Promise<IpcResult> {
  const shown = current.metadata.speakers
  const request = bridge()?.files.reprocessTranscript(
    meetingId,
    utterances,
    speakers,
    patch,
    isAccepted,
    shown,
  )
  const { meeting } = useReview.getState()
  if (!meeting || !isShown(meetingId)) return resultOf(request)
  return storeChange({ utterances, metadata: { ...meeting.metadata, ...patch, speakers } }, request)
}

interface FoundTranscript extends Transcription {
  /** The lines that the user let it replace. */
  earlier: readonly StoredLine[]
  patch: Partial<MeetingMetadata>
  done: TextKey
  doneUncertain: TextKey
  /** The user said that it may tell fewer speakers apart. */
  isAccepted?: boolean
  /** The user said that it may be rough. */
  isRoughAccepted?: boolean
}

/** Stores what a run found under the names that the speakers had, and has summary and notes written again. */
export async function replaceTranscript(
  kind: SpeakerRun['kind'],
  meetingId: string,
  found: FoundTranscript,
): Promise<Outcome | null> {
  // names may have been given while it ran
  const current = await currentMeeting(meetingId)
  if (!current) return failure('failures.newTranscript')
  const { uncertain, ...carried } = carrySpeakersOver(current, found)
  const { patch, done, doneUncertain, isAccepted } = found
  const refuse = (reason: TextKey, ifAccepted: Partial<FoundTranscript>) => {
    const accept = () =>
      void runOnce(meetingId, kind, () => replaceTranscript(kind, meetingId, { ...found, ...ifAccepted }))
    useRefusedRuns.setState({ [meetingId]: { reason, accept } })
    const text = `${translateNow('failures.newTranscript')} ${translateNow(reason)}`
    return isShown(meetingId) ? null : { text, failed: true }
  }
  if (hasNewCorrections(found.earlier, current.utterances))
    return refuse('failures.correctedMeanwhile', { earlier: current.utterances })
  const isRougher =
    found.utterances.some(line => line.isStandIn) && current.utterances.some(line => !line.isStandIn)
  if (isRougher && !found.isRoughAccepted)
    return refuse('failures.roughTranscript', { isRoughAccepted: true })
  const stored = await storeTranscript(meetingId, carried, patch, current, isAccepted)
  if (!stored.success) {
    if (stored.code === 'no_improvement') return refuse('failures.speakersWorse', { isAccepted: true })
    return { text: refusalText('failures.newTranscript', stored), failed: true }
  }
  await reloadMeetings()
  void refreshSummaryAfterChange(meetingId, { withNotes: true })
  return { text: translateNow(uncertain ? doneUncertain : done), failed: false }
}

/** Another device may have corrected lines during the run. */
function hasNewCorrections(earlier: readonly StoredLine[], current: readonly StoredLine[]): boolean {
  const keyOf = ({ start, speaker_id, text }: StoredLine) => `${start} ${speaker_id} ${text}`
  const known = new Set(earlier.map(keyOf))
  return current.some(line => isCorrected(line) && !known.has(keyOf(line)))
}
