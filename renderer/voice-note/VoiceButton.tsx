import { Mic, Square } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { useTranslate } from '../texts/language.tsx'
import type { VoiceState } from './voice-recorder.ts'

export function VoiceButton({
  label,
  iconOnly,
  disabled,
  state,
  hasUnwritten,
  toggle,
}: {
  label: string
  iconOnly?: boolean
  disabled?: boolean
  state: VoiceState
  hasUnwritten: boolean
  toggle: () => void
}) {
  const t = useTranslate()
  const recording = state === 'recording'
  const text = recording ? t('add.stopVoiceInput') : hasUnwritten ? t('failures.retry') : label
  return (
    <Button
      type="button"
      variant={recording ? 'danger' : 'secondary'}
      size={iconOnly ? 'icon' : 'sm'}
      aria-label={text}
      title={iconOnly ? text : undefined}
      disabled={disabled || state === 'transcribing'}
      onClick={toggle}
    >
      {state === 'idle' ? (
        <Mic size={15} aria-hidden />
      ) : recording ? (
        <Square size={13} aria-hidden />
      ) : (
        <Spinner />
      )}
      {!iconOnly && text}
    </Button>
  )
}
