/*
 * Switches screen capture on and off from the start bar and opens its source ahead of the meeting.
 * The store's configuration says whether the option is on, while the local step only tracks the
 * picker and the opening. toggle() leads to the picker, whose choice goes to confirm(), which
 * stores the configuration only once the source is open.
 */
import { lazy, type ReactNode, Suspense, useState } from 'react'
import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'
import { onAccountChange } from '../bridge/account.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { reportStartError } from '../store/start-error.ts'
import { translateNow } from '../texts/translate.ts'
import { cancelPreStartScreenCapture, preStartScreenCapture } from './video-source.ts'

const ScreenSourcePicker = lazy(async () => ({
  default: (await import('./ScreenSourcePicker.tsx')).ScreenSourcePicker,
}))

function turnOff(): void {
  cancelPreStartScreenCapture()
  useMeetingStore.getState().setScreenCaptureConfig(null)
}

// the screen must not stay captured behind the sign-in page
onAccountChange(() => {
  if (useMeetingStore.getState().state === 'idle') turnOff()
})

/** The start bar's screen option. It is on while the store has a configuration, also after a visit to another view. */
export function useScreenOption(): { isOpening: boolean; toggle: () => void; picker: ReactNode } {
  const [step, setStep] = useState<'picking' | 'opening' | null>(null)

  function toggle(): void {
    // A second click while the picker is up or a source opens does nothing.
    if (step) return
    if (useMeetingStore.getState().screenCaptureConfig) turnOff()
    else {
      reportStartError(null)
      setStep('picking')
    }
  }

  async function confirm(config: ScreenCaptureConfig): Promise<void> {
    setStep('opening')
    reportStartError(null)
    const result = await preStartScreenCapture(config)
    useMeetingStore.getState().setScreenCaptureConfig(result.ok ? config : null)
    const failed = config.mode === 'camera-only' ? 'home.cameraFailed' : 'home.screenFailed'
    // Another choice can cure these two codes, so the picker comes back with the error; after any
    // other failure it closes.
    const isGone = !result.ok && ['source-gone', 'needs-selection'].includes(result.code)
    if (!result.ok) reportStartError(translateNow(isGone ? 'home.sourceGone' : failed))
    setStep(isGone ? 'picking' : null)
  }

  const picker = step === 'picking' && (
    <Suspense>
      <ScreenSourcePicker onConfirm={config => void confirm(config)} onCancel={() => setStep(null)} />
    </Suspense>
  )
  // Only 'opening' counts as busy; the picker speaks for itself.
  return { isOpening: step === 'opening', toggle, picker }
}
