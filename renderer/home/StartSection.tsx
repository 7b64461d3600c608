/*
 * Gathers what a start depends on, namely microphone, speakers, screen and permissions, and starts
 * the meeting. The start button may first lead to an access prompt; both ways end in the same
 * start function. The microphone and the screen settings live in the meeting store and are read at
 * the moment of starting, while the in-person choice and the speaker count are kept here and
 * passed along. An error goes to its own store, from which this section shows it.
 */
import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf, resultOrNull } from '../bridge/result.ts'
import { StartAccessChip, StartAccessPrompt } from '../company/access/AccessChips.tsx'
import { shouldPromptAccess } from '../company/access/choice.ts'
import { useCompanyStore } from '../company/company-store.ts'
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { useScreenOption } from '../screen/screen-option.tsx'
import { startMeeting } from '../session/meeting-session.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { reportStartError, useStartError } from '../store/start-error.ts'
import { useTranslate } from '../texts/language.tsx'
import { thrownReason } from '../texts/refusal.ts'
import { translateNow } from '../texts/translate.ts'
import { useMicrophones } from './microphones.ts'
import { StartMeetingBar } from './StartMeetingBar.tsx'

/** Where a meeting begins, and what stands in its way. */
export function StartSection() {
  const t = useTranslate()
  const state = useMeetingStore(store => store.state)
  const selectedMicId = useMeetingStore(store => store.selectedMicId)
  const [{ inPerson, expectedSpeakers }, setOptions] = useState(firstOptions)
  const { microphones, choose } = useMicrophones()
  // Null means not known yet. The comparisons with false below let a meeting start while the
  // answer is still awaited.
  const canTranscribe = useTranscriptionAvailable()
  const microphone = useMicrophonePermission()
  const startError = useStartError()
  const screen = useScreenOption()
  const screenMode = useMeetingStore(store => store.screenCaptureConfig?.mode)
  const [askingAccess, setAskingAccess] = useState(false)
  // Serves the direct start and the prompt alike; closing the prompt does nothing if it wasn't
  // open.
  const start = () => {
    setAskingAccess(false)
    void startMeetingFromHome({ inPerson, expectedSpeakers })
  }

  return (
    <section className={layout.list}>
      <StartMeetingBar
        recordingActive={state === 'starting' || state === 'recording'}
        saving={state === 'stopping'}
        onReturn={() => useMeetingStore.getState().setCurrentView('meeting')}
        onStart={() => (shouldPromptAccess(useCompanyStore.getState().me) ? setAskingAccess(true) : start())}
        startDisabled={canTranscribe === false || screen.isOpening}
        screenMode={screenMode}
        onToggleScreen={screen.toggle}
        inPerson={inPerson}
        onToggleInPerson={() => setOptions({ inPerson: !inPerson, expectedSpeakers })}
        expectedSpeakers={expectedSpeakers}
        onSpeakersChange={count => setOptions({ inPerson, expectedSpeakers: count })}
        microphones={microphones}
        selectedMicId={selectedMicId}
        onMicrophoneChange={choose}
      />
      {state === 'idle' && <StartAccessChip />}
      {askingAccess && <StartAccessPrompt onStart={start} onClose={() => setAskingAccess(false)} />}
      {canTranscribe === false && <p className={layout.caution}>{t('home.transcriptionMissing')}</p>}
      {microphone.status && microphone.status !== 'granted' && (
        <p className={layout.caution}>
          {t('home.micNotGranted')}
          <Button size="sm" variant="secondary" onClick={() => void microphone.ask()}>
            {t('home.grant')}
          </Button>
        </p>
      )}
      {startError && <Message kind="error">{startError}</Message>}
      {screen.picker}
    </section>
  )
}

interface StartOptions {
  inPerson: boolean
  expectedSpeakers: number
}

/** A start that failed took this screen away for a moment; what was chosen for that meeting still holds. */
function firstOptions(): StartOptions {
  // Read once, for the first render. In any state but idle the options begin afresh: not in
  // person, two speakers.
  const { state, inPerson, expectedSpeakers } = useMeetingStore.getState()
  return state === 'idle' ? { inPerson, expectedSpeakers } : { inPerson: false, expectedSpeakers: 2 }
}

async function startMeetingFromHome(options: StartOptions): Promise<void> {
  const { state, selectedMicId, screenCaptureConfig } = useMeetingStore.getState()
  // The store is asked again at the click, since the state may have changed after the button was
  // drawn. Anything but idle ends here, before the old error is cleared.
  if (state !== 'idle') return
  reportStartError(null)
  try {
    // A missing screen configuration is passed as undefined instead of null. The error of an
    // earlier attempt is already gone by now.
    await startMeeting({
      microphoneId: selectedMicId,
      screenConfig: screenCaptureConfig ?? undefined,
      ...options,
    })
  } catch (error) {
    // A thrown error without a usable reason gets a general text. It is translated without the
    // hook, because this runs outside a component.
    reportStartError(thrownReason(error) || translateNow('home.startFailed'))
  }
}

/** Null while nobody said so. */
function useTranscriptionAvailable(): boolean | null {
  const [available, setAvailable] = useState<boolean | null>(null)
  useEffect(() => {
    const stt = bridge()?.stt
    // Sent ahead without waiting; its result is ignored and doesn't affect whether a meeting can
    // start.
    void resultOrNull(stt?.prewarmSpeakers())
    void resultOrNull(stt?.isAvailable()).then(result => {
      // No result leaves the answer at null, and so the button enabled. A result that failed, or
      // whose data isn't exactly true, counts as unavailable and disables it.
      if (result) setAvailable(result.success && result.data === true)
    })
  }, [])
  return available
}

/**
 * Follows the microphone permission: read once on mounting and again after each request. The
 * status stays null until a check succeeds, and then no caution is shown.
 */
function useMicrophonePermission(): { status: string | null; ask: () => Promise<void> } {
  const [status, setStatus] = useState<string | null>(null)
  const check = async () => {
    const result = await resultOf(bridge()?.audio.checkPermissions())
    // A failed check keeps the last known status.
    if (result.success && result.data) setStatus(result.data.microphone)
  }
  useEffect(() => void check(), [])
  return {
    status,
    ask: async () => {
      await resultOf(bridge()?.audio.requestMicrophonePermission())
      // The permission is read back after the request, so the caution goes by what the check
      // reports and not by the answer to the request.
      await check()
    },
  }
}
