import { formatElapsed } from '../../common/clock.ts'
import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'
import { sleep, withTimeout } from '../../common/timers.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { RequestError, resultOf } from '../bridge/result.ts'
import { pauseCapture, resumeCapture, startCapture, stopCapture } from '../capture/capture.ts'
import { showToast } from '../kit/toast.ts'
import { startRelayContext, stopRelay } from '../sharing/relay-context.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { failureReason } from '../texts/refusal.ts'
import { translateNow } from '../texts/translate.ts'
import { cleanupTranscriptListeners, setupTranscriptListeners } from './live-text.ts'
import { discardCopies } from './save-later.ts'
import { saveRecording } from './save-recording.ts'
import { planStopOutcome } from './stop-outcome.ts'
import { writeUpMeeting } from './write-up.ts'

interface StartMeetingOptions {
  microphoneId: string
  screenConfig?: ScreenCaptureConfig
  expectedSpeakers: number
  /** Everybody sits in one room and is heard through the microphone. */
  inPerson: boolean
}

const LIVE_TEXT_STOP_MS = 9000
/** Lines that were on their way when the live text ended. */
const LAST_LINES_MS = 250

const store = useMeetingStore.getState
let clock: ReturnType<typeof setInterval> | undefined
let clockStart = 0

/** The user closed the window while the meeting was being saved. */
let closesWhenSaved = false

/** Closing the window would end the recording with it. */
function stayOpen(event: Event): void {
  event.preventDefault()
  if (store().state === 'stopping') closesWhenSaved = true
  else showToast(translateNow('capture.closeRefused'))
}

/** For a page that can't be drawn any more: it has no "Stop". */
export const letWindowClose = () => window.removeEventListener('beforeunload', stayOpen)

/** Rejects with words for the user; the caller shows them. Does nothing while another meeting runs. */
export async function startMeeting(options: StartMeetingOptions): Promise<void> {
  if (store().state !== 'idle') return
  const { microphoneId, screenConfig, expectedSpeakers, inPerson } = options
  const facts = { in_person: inPerson, has_screen: screenConfig !== undefined }
  const pellwyn = bridge()
  let meetingId: string | null = null
  store().setState('starting')
  try {
    const id = await resultOf(pellwyn?.files.generateMeetingId())
    if (!id.success || !id.data) throw new Error('Failed to generate meeting ID')
    meetingId = id.data
    store().setMeetingId(meetingId)
    const startedAt = new Date().toISOString()
    const copy = await resultOf(pellwyn?.files.beginPartialTranscript(meetingId, startedAt, inPerson))
    store().setDiarizationHints({ expectedSpeakers, inPerson })
    await resultOf(pellwyn?.stt.setInPerson(inPerson))
    await resultOf(pellwyn?.stt.setMaxSpeakers(expectedSpeakers))
    startRelayContext(meetingId, inPerson)
    // the live text tells about itself while it starts
    setupTranscriptListeners()
    const live = await resultOf(pellwyn?.stt.start())
    if (!live.success) {
      // a full disk fails the services on this computer too, which can't say why
      const isDisk = !copy.success && (copy.code === 'disk_full' || copy.code === 'folder_refused')
      const error = failureReason(isDisk ? copy : live) || translateNow('capture.sttConnectFailed')
      throw new RequestError({ error })
    }
    await startCapture(microphoneId, screenConfig)
  } catch (error) {
    console.error('Failed to start meeting:', error)
    const reason = error instanceof Error ? error.message.slice(0, 200) : 'unknown'
    bridge()?.analytics.track('Recording Failed', { stage: 'start', ...facts, reason })
    await undoStart(meetingId)
    throw error
  }
  store().setStartTime(new Date())
  store().setElapsedSeconds(0)
  store().setState('recording')
  window.addEventListener('beforeunload', stayOpen)
  store().setCurrentView('meeting')
  runClock()
  bridge()?.analytics.track('Recording Started', {
    ...facts,
    expected_speakers: expectedSpeakers,
    meeting_source: inPerson ? 'in_person' : 'online',
  })
}

export function pauseMeeting(): void {
  if (store().state !== 'recording' || store().isPaused) return
  store().setIsPaused(true)
  pauseCapture()
  stopClock()
}

export function resumeMeeting(): void {
  if (store().state !== 'recording' || !store().isPaused) return
  store().setIsPaused(false)
  resumeCapture()
  runClock()
}

/**
 * Returns whether the meeting was saved. Never rejects: what fails is shown, and the recording is kept for recovery.
 * `byItself`: nobody pressed a button, and whoever is at work on another page stays there.
 */
export async function stopMeeting({ byItself = false } = {}): Promise<boolean> {
  if (store().state !== 'recording') return false
  const { meetingId, currentView } = store()
  const isElsewhere = byItself && currentView !== 'meeting'
  store().setState('stopping')
  stopClock()
  if (!isElsewhere) store().setCurrentView('home')

  let savedOk = false
  let isRetrying = false
  let failed = false
  try {
    // what is said from here on is no part of the meeting, however long the live text takes to end
    pauseCapture()
    const missingSec = await endLiveText()
    stopRelay(meetingId)
    if (missingSec) {
      showToast(translateNow('liveText.endMissing', { time: formatElapsed(missingSec) }), 'error')
    }
    const saved = await saveRecording(await stopCapture(), missingSec)
    savedOk = saved === 'saved'
    isRetrying = saved === 'retrying'
  } catch (error) {
    console.error('Failed to stop meeting:', error)
    failed = true
  }

  const outcome = planStopOutcome({ meetingId, savedOk, stillOnStopView: isOnStopView(), failed })
  if (meetingId && outcome.discardTemps) await discardCopies(meetingId)
  if (meetingId && outcome.runFollowUps) {
    writeUpMeeting(meetingId)
    await reloadMeetings()
  }
  if (meetingId && outcome.releaseActive) await resultOf(bridge()?.audioTemp.releaseActive(meetingId))

  if (outcome.toast && !isRetrying) showToast(translateNow(outcome.toast), 'error')
  const stays = isElsewhere && store().currentView !== 'meeting'
  // who opened another meeting meanwhile goes on reading it, or back to it
  if (outcome.selectMeetingId && !stays && store().currentView !== 'review') {
    store().setSelectedMeetingId(outcome.selectMeetingId)
  }
  if (outcome.view && !stays && (failed || isOnStopView())) store().setCurrentView(outcome.view)
  store().resetMeeting()
  letWindowClose()
  if (closesWhenSaved && savedOk) window.close()
  closesWhenSaved = false
  return savedOk
}

/** Only then may the next start begin: it would be undone with this one. */
async function undoStart(meetingId: string | null): Promise<void> {
  stopRelay(meetingId)
  await endLiveText()
  await stopCapture().catch(() => {})
  if (meetingId) await resultOf(bridge()?.audioTemp.releaseActive(meetingId))
  store().setNotice(null)
  store().setState('idle')
}

/** Waits for the last words, but not for ever. Returns how many seconds after them have no text. */
async function endLiveText(): Promise<number> {
  const stopped = resultOf(bridge()?.stt.stop()).then(result => {
    if (!result.success) throw new Error(result.error)
    return result.data ?? 0
  })
  const missingSec = await withTimeout(LIVE_TEXT_STOP_MS, stopped, 'no answer').catch(error => {
    console.warn('Live transcription stop failed (continuing):', error)
    return 0
  })
  await sleep(LAST_LINES_MS)
  cleanupTranscriptListeners()
  return missingSec
}

/** Counts recorded time; a busy page may miss ticks, but no seconds. */
function runClock(): void {
  stopClock()
  clockStart = performance.now() - store().elapsedSeconds * 1000
  clock = setInterval(readClock, 1000)
}

function stopClock(): void {
  if (clock === undefined) return
  clearInterval(clock)
  clock = undefined
  readClock()
}

function readClock(): void {
  store().setElapsedSeconds(Math.round((performance.now() - clockStart) / 1000))
}

/** The live meeting's own page has nothing left to show either. */
function isOnStopView(): boolean {
  return ['home', 'meeting'].includes(store().currentView)
}

const meetingSession = { startMeeting, pauseMeeting, resumeMeeting, stopMeeting }

/** The operations on the one meeting that a window records; they outlive the component that calls them. */
export function useMeetingSession(): typeof meetingSession {
  return meetingSession
}
