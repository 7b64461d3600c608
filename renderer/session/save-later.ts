import type { IpcResult } from '../../bridge/contract.ts'
import { sleep } from '../../common/timers.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { showToast } from '../kit/toast.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { reportStartError } from '../store/start-error.ts'
import { refusalText } from '../texts/refusal.ts'
import { translateNow } from '../texts/translate.ts'
import { writeUpMeeting } from './write-up.ts'

const AGAIN_MS = 15_000

/**
 * A disk that is full or away may be back soon. Until then this page alone has the whole meeting: its copy on disk may
 * have stopped for the same reason.
 */
export async function saveLater(meetingId: string, save: () => Promise<IpcResult<string>>): Promise<void> {
  let isWarned = false
  // not removed by its first call: the browser would then close the window all the same
  const stayOpenOnce = (event: Event) => {
    if (isWarned) return
    isWarned = true
    event.preventDefault()
    showToast(translateNow('capture.savedLater'), 'error')
  }
  window.addEventListener('beforeunload', stayOpenOnce)
  for (;;) {
    const result = await save()
    if (result.success) break
    reportStartError(refusalText('capture.savedLater', result))
    await sleep(AGAIN_MS)
  }
  window.removeEventListener('beforeunload', stayOpenOnce)
  reportStartError(null)
  showToast(translateNow('capture.savedAfterAll'), 'success')
  await discardCopies(meetingId)
  writeUpMeeting(meetingId)
  await reloadMeetings()
}

/** The meeting is in the library: what was kept of it against a crash can go. */
export async function discardCopies(meetingId: string): Promise<void> {
  await resultOf(bridge()?.files.discardPartialTranscript(meetingId))
  await resultOf(bridge()?.audioTemp.discardTemp(meetingId))
}
