import { useState } from 'react'
import { useFocusBack } from '../../kit/behaviour/focus-back.ts'
import { SpeakerNameInput } from '../../speakers/SpeakerNameInput.tsx'
import { shownName } from '../../speakers/shown-name.ts'
import { useSpeakerDirectory } from '../../speakers/speaker-directory.ts'
import { useTranslate } from '../../texts/language.tsx'
import { useReview } from '../reviewed-meeting.ts'
import { renameSpeaker } from './rename-speaker.ts'
import { playSpeakerSample } from './speaker-sample.ts'

export interface SpeakerLook {
  label: string
  color: string
}

interface SpeakerNameProps extends SpeakerLook {
  speakerId: number
  className?: string
}

/** A speaker's name, and the field to change it after a click. */
export function SpeakerName({ speakerId, label, color, className }: SpeakerNameProps) {
  const shown = shownName(label, useTranslate())
  const [renaming, setRenaming] = useState(false)
  const focusBack = useFocusBack()
  if (renaming) {
    return (
      <span ref={focusBack.field} style={{ display: 'contents' }}>
        <NameEditor speakerId={speakerId} label={label} onEnd={() => setRenaming(false)} />
      </span>
    )
  }
  return (
    <button
      ref={focusBack.text}
      type="button"
      className={className}
      style={{ color }}
      title={shown}
      onClick={() => setRenaming(true)}
    >
      {shown}
    </button>
  )
}

function NameEditor({ speakerId, label, onEnd }: { speakerId: number; label: string; onEnd: () => void }) {
  const t = useTranslate()
  const { people, store } = useSpeakerDirectory()
  const sound = useReview(review => review.meeting?.audio_path)
  return (
    <SpeakerNameInput
      initialValue={label}
      people={people}
      placeholder={t('review.speakerName')}
      onSave={name => {
        onEnd()
        void renameSpeaker(speakerId, name, store?.profile?.name)
      }}
      onCancel={onEnd}
      onPlaySample={sound ? () => playSpeakerSample(speakerId) : undefined}
    />
  )
}
