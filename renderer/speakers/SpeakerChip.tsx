import { type CSSProperties, useCallback, useRef, useState } from 'react'
import type { Utterance } from '../../common/meeting.ts'
import { isPlaceholderSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { classNames } from '../kit/class-names.ts'
import { useTranslate } from '../texts/language.tsx'
import { useLiveSpeaker } from './live-speaker.ts'
import styles from './SpeakerChip.module.css'
import { SpeakerPopover } from './SpeakerPopover.tsx'
import { shownName } from './shown-name.ts'

interface SpeakerChipProps {
  speakerId: number
  /** The newest words that it stands at, while they are only assumed to be this speaker's; alone, or after others. */
  assumed?: Utterance
  isAlone?: boolean
  className?: string
  tabIndex?: number
}

/** A speaker's name; a click on it changes it. */
export function SpeakerChip({ speakerId, assumed, isAlone, className, tabIndex }: SpeakerChipProps) {
  const t = useTranslate()
  const { label, color, givenAt } = useLiveSpeaker(speakerId, assumed)
  /** The chip itself, while its popover is open. */
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  const wasOpen = useRef(false)
  const close = useCallback(() => setAnchor(null), [])
  // who has a name already is hardly given another one
  const isForNewest = isAlone || !isPlaceholderSpeakerLabel(label)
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
      {anchor && (
        <SpeakerPopover
          speakerId={speakerId}
          label={label}
          assumedAt={isForNewest ? assumed?.end : undefined}
          givenAt={givenAt}
          anchor={anchor}
          onClose={close}
        />
      )}
    </>
  )
}
