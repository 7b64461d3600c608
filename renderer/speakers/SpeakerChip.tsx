import { createContext, useCallback, useContext, useState } from 'react'
import type { MeetingSpeaker } from '../../common/meeting.ts'
import { defaultSpeakerLabel, isPlaceholderSpeakerLabel } from '../../common/speaker-labels.ts'
import { classNames } from '../kit/class-names.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './SpeakerChip.module.css'
import { SpeakerPopover } from './SpeakerPopover.tsx'
import { speakerColor } from './speaker-color.ts'

/** The speakers of the running meeting, for thousands of chips that must not each listen to the store. */
export const LiveSpeakers = createContext<readonly MeetingSpeaker[]>([])

interface SpeakerChipProps {
  speakerId: number
  className?: string
  tabIndex?: number
}

/** A speaker's name; a click on it changes it. */
export function SpeakerChip({ speakerId, className, tabIndex }: SpeakerChipProps) {
  const t = useTranslate()
  const speakers = useContext(LiveSpeakers)
  const [open, setOpen] = useState(false)
  const [button, setButton] = useState<HTMLButtonElement | null>(null)
  const close = useCallback(() => setOpen(false), [])
  const label = speakers.find(({ id }) => id === speakerId)?.label ?? defaultSpeakerLabel(speakerId)
  return (
    <>
      <button
        ref={setButton}
        type="button"
        tabIndex={tabIndex}
        className={classNames(styles.chip, isPlaceholderSpeakerLabel(label) && styles.unnamed, className)}
        style={{ '--speaker': speakerColor(speakerId, speakers) } as React.CSSProperties}
        title={t('roster.rename')}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {label}
      </button>
      {open && button && <SpeakerPopover speakerId={speakerId} anchor={button} onClose={close} />}
    </>
  )
}
