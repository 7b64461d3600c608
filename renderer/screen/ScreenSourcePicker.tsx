/*
 * Asks what to record before a screen recording starts: the whole screen, a window or only the
 * camera. The state holds the mode, the camera switch and the user's pick; the selected source is
 * worked out from these and the list from the bridge on each render. Confirming turns mode, source
 * and switch into one configuration for the caller.
 */
import { useState } from 'react'
import type { RecordingMode, ScreenCaptureConfig } from '../../common/screen-capture.ts'
import { useBridgeQuery } from '../bridge/query.ts'
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { Switch } from '../kit/Switch.tsx'
import { useTranslate } from '../texts/language.tsx'
import { captureConfig, MODE_NAMES, selectedSource } from './picker-rules.ts'
import styles from './ScreenSourcePicker.module.css'
import { SourceChoice } from './SourceChoice.tsx'

/**
 * The dialog is open for as long as it is mounted and doesn't close itself, so the caller has to
 * remove it after either callback.
 */
interface ScreenSourcePickerProps {
  onConfirm: (config: ScreenCaptureConfig) => void
  onCancel: () => void
}

export function ScreenSourcePicker({ onConfirm, onCancel }: ScreenSourcePickerProps) {
  const t = useTranslate()
  const [mode, setMode] = useState<RecordingMode>('fullscreen')
  const [includeCamera, setIncludeCamera] = useState(false)
  // Undefined until the user picks a source. It is kept apart from the selected source, which also
  // depends on the mode and on the sources that have been listed.
  const [chosen, setChosen] = useState<string>()
  const sources = useBridgeQuery(['screen', 'listSources'], ({ screen }) => screen.listSources())
  // Derived and not stored, so it can't lag behind when the mode changes or the list arrives. It
  // may be empty: in window mode the start button then stays disabled, while the other modes can
  // start without it.
  const selected = selectedSource(mode, sources.data, chosen)
  const chooseMode = (next: RecordingMode) => {
    setMode(next)
    // Camera-only turns the camera on and hides the switch. The value outlasts the mode: whoever
    // goes on to the full screen finds the switch on, even if it was off before.
    if (next === 'camera-only') setIncludeCamera(true)
  }

  return (
    <ModalDialog open title={t('sourcePicker.title')} onClose={onCancel} panelClassName={styles.panel}>
      <fieldset className={styles.modes}>
        <legend>{t('sourcePicker.recordingMode')}</legend>
        {Object.entries(MODE_NAMES).map(([each, name]) => (
          <button
            key={each}
            type="button"
            aria-pressed={each === mode}
            className={styles.choice}
            onClick={() => chooseMode(each as RecordingMode)}
          >
            <strong>{t(`sourcePicker.${name}`)}</strong>
            <small>{t(`sourcePicker.${name}Desc`)}</small>
          </button>
        ))}
      </fieldset>
      {mode !== 'camera-only' && (
        <SourceChoice
          sources={sources}
          wantsWindow={mode === 'window'}
          selected={selected}
          onSelect={setChosen}
          onWholeScreen={() => setMode('fullscreen')}
        />
      )}
      {mode === 'fullscreen' && (
        <div className={layout.between}>
          {t('sourcePicker.includeCamera')}
          <Switch
            aria-label={t('sourcePicker.includeCamera')}
            checked={includeCamera}
            onChange={() => setIncludeCamera(!includeCamera)}
          />
        </div>
      )}
      <div className={layout.buttons}>
        <Button variant="secondary" onClick={onCancel}>
          {t('sourcePicker.cancel')}
        </Button>
        <Button
          disabled={mode === 'window' && !selected}
          onClick={() => onConfirm(captureConfig(mode, selected, includeCamera))}
        >
          {t('sourcePicker.startRecording')}
        </Button>
      </div>
    </ModalDialog>
  )
}
