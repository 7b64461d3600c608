import { type CSSProperties, useCallback, useRef, useState } from 'react'
import { isPlaceholderSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { classNames } from '../kit/class-names.ts'
import { useTranslate } from '../texts/language.tsx'
import { useLiveSpeaker } from './live-speaker.ts'
import styles from './SpeakerChip.module.css'
import { SpeakerPopover } from './SpeakerPopover.tsx'
import { shownName } from './shown-name.ts'

interface SpeakerChipProps {
  speakerId: number
  className?: string
  tabIndex?: number
}

/** A speaker's name; a click on it changes it. */
export function SpeakerChip({ speakerId, className, tabIndex }: SpeakerChipProps) {
  const t = useTranslate()
  const { label, color } = useLiveSpeaker(speakerId)
  /** The chip itself, while its popover is open. */
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  const wasOpen = useRef(false)
  const close = useCallback(() => setAnchor(null), [])
  return (
    <>
      <button
        type="button"
        tabIndex={tabIndex}
        className={classNames(styles.chip, isPlaceholderSpeakerLabel(label) && styles.unnamed, className)}
        style={{ '--speaker': color } as CSSProperties}
        title={t('roster.rename')}
        aria-haspopup="dialog"
        aria-expanded={anchor !== null}
        onPointerDown={() => {
          wasOpen.current = anchor !== null
        }}
        onClick={({ currentTarget, detail }) => {
          // a press that leaves the field has closed it by now; a double click opens it
          const closes = detail < 2 && (anchor !== null || (detail > 0 && wasOpen.current))
          setAnchor(closes ? null : currentTarget)
        }}
      >
        {shownName(label)}
      </button>
      {anchor && <SpeakerPopover speakerId={speakerId} anchor={anchor} onClose={close} />}
    </>
  )
}
