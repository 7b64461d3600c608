import { Mic, Square } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { useTranslate } from '../texts/language.tsx'
import type { VoiceState } from './voice-recorder.ts'

export function VoiceButton({
  label,
  state,
  hasUnwritten,
  toggle,
}: {
  label: string
  state: VoiceState
  hasUnwritten: boolean
  toggle: () => void
}) {
  const t = useTranslate()
  const recording = state === 'recording'
  return (
    <Button
      type="button"
      variant={recording ? 'danger' : 'secondary'}
      size="sm"
      disabled={state === 'transcribing'}
      onClick={toggle}
    >
      {state === 'idle' ? (
        <Mic size={15} aria-hidden />
      ) : recording ? (
        <Square size={13} aria-hidden />
      ) : (
        <Spinner />
      )}
      {recording ? t('add.stopVoiceInput') : hasUnwritten ? t('failures.retry') : label}
    </Button>
  )
}
