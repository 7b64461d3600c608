import { Button } from '../kit/Button.tsx'
import { useTranslate } from '../texts/language.tsx'
import { shownName } from './shown-name.ts'

interface SoundsLikeButtonProps {
  /** Whose voice was recognised. */
  name: string
  className?: string
  onChoose: () => void
}

/** Stands beside the field for a speaker's name, and names them with one press. */
export function SoundsLikeButton({ name, className, onChoose }: SoundsLikeButtonProps) {
  const t = useTranslate()
  return (
    <Button
      type="button"
      variant="accentSoft"
      size="sm"
      className={className}
      title={t('roster.soundsLikeTitle')}
      // taking the focus would save the field
      tabIndex={-1}
      onMouseDown={event => event.preventDefault()}
      onClick={onChoose}
    >
      {t('roster.soundsLike', { name: shownName(name) })}
    </Button>
  )
}
