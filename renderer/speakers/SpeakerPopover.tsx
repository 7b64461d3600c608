import { useEffect, useRef, useState } from 'react'
import type { SpeakerResolution } from '../../common/memory/live.ts'
import { isPlaceholderSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOrNull } from '../bridge/result.ts'
import { Popover } from '../kit/Popover.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { IdentityChooser } from './IdentityChooser.tsx'
import { SoundsLikeButton } from './SoundsLikeButton.tsx'
import { SpeakerNameInput } from './SpeakerNameInput.tsx'
import styles from './SpeakerPopover.module.css'
import { useSpeakerRenamer } from './speaker-renamer.ts'

const WIDTH = 232
const WIDTH_WITH_CHOOSER = 300

interface SpeakerPopoverProps {
  speakerId: number
  label: string
  /** The second of the newest word, while it is only assumed that this speaker said it. */
  assumedAt?: number
  /** The second for which the label was given, while it waits for the line that tells who speaks. */
  givenAt?: number
  anchor: HTMLElement
  onClose: () => void
}

type Step = 'name' | 'checking' | { name: string; resolution: SpeakerResolution }

/** Names one speaker of the running meeting, and asks back when the name could mean several people. */
export function SpeakerPopover({ speakerId, anchor, onClose, ...shown }: SpeakerPopoverProps) {
  const t = useTranslate()
  const speaker = useMeetingStore(store => store.speakers.find(({ id }) => id === speakerId))
  const [opened, setOpened] = useState(shown)
  const [former] = useState(shown.label)
  const { people, commit, commitLinked, commitNew } = useSpeakerRenamer()
  const [step, setStep] = useState<Step>('name')
  const popover = useRef<HTMLDivElement>(null)
  const isOpen = useRef(true)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])

  if (!speaker) return null

  const hasKeyboard = () => popover.current?.contains(document.activeElement) ?? false
  const close = (returnFocus = hasKeyboard()) => {
    onClose()
    if (returnFocus) anchor.focus({ preventScroll: true })
  }

  // who speaks may turn out while the name is typed, or later: it is for whoever spoke when the field opened
  const at = opened.assumedAt
  const { label } = at === undefined ? shown : opened
  const give = (name: string, give: (speakerId: number) => void) => {
    // a correction is for whoever got the former name, or still waits for it
    const saidAt = isCorrection(former, name) ? opened.givenAt : at
    if (saidAt === undefined) return give(speakerId)
    useMeetingStore.getState().giveName({ at: saidAt, label: name, give })
    setOpened({ ...opened, label: name })
  }
  const hints = (speaker.voiceHint ?? []).filter(name => name.trim())
  const hint = isPlaceholderSpeakerLabel(label) && hints[0]
  const save = async (typed: string) => {
    const name = typed.trim()
    if (!name || name === label) return close()
    const returnFocus = hasKeyboard()
    const { meetingId } = useMeetingStore.getState()
    setStep('checking')
    const resolution = await whoIs(name, speakerId)
    // an answer that came too late must not name somebody in the next meeting
    if (useMeetingStore.getState().meetingId !== meetingId) return
    const [person] = resolution?.candidates ?? []
    if (resolution?.status === 'ambiguous' && resolution.candidates.length > 1 && isOpen.current) {
      // who doesn't answer has named them, too
      give(name, id => commit(id, name))
      return setStep({ name, resolution })
    }
    if (resolution?.status === 'unique' && person && resolution.candidates.length === 1) {
      give(person.name, id => commitLinked(id, person.entityId, person.name))
    } else give(name, id => commit(id, name))
    close(returnFocus)
  }

  return (
    <Popover
      // the question is larger than the field, and finds its own place
      key={typeof step}
      ref={popover}
      open
      anchor={anchor}
      label={t('roster.speakerName')}
      style={{ width: typeof step === 'object' ? WIDTH_WITH_CHOOSER : WIDTH }}
      onOpenChange={() => close()}
      onOpenAutoFocus={event => event.preventDefault()}
      onCloseAutoFocus={event => event.preventDefault()}
      onFocusOutside={event => event.preventDefault()}
      onEscapeKeyDown={event => {
        // the field ends itself, and forgets what was typed; so does that of the next speaker
        if (step === 'name' || (event.target as Element).matches(':read-write')) event.preventDefault()
      }}
      onPointerDownOutside={event => {
        event.preventDefault()
        const pressed = event.target as Element
        // the field saves what was typed when it is left, and that closes; a list is that of the next speaker
        if (typeof step === 'object' && !anchor.contains(pressed) && !pressed.closest('[role=listbox]'))
          onClose()
      }}
    >
      {step === 'name' && (
        <>
          {hint && <SoundsLikeButton name={hint} className={styles.hint} onChoose={() => void save(hint)} />}
          <SpeakerNameInput
            initialValue={label}
            people={[...hints.map(name => ({ name, aliases: [] })), ...people]}
            placeholder={t('roster.speakerName')}
            onSave={name => void save(name)}
            onCancel={() => close()}
          />
        </>
      )}
      {step === 'checking' && <p className={styles.checking}>{t('memory.identity.checking')}</p>}
      {typeof step === 'object' && (
        <IdentityChooser
          name={step.name}
          resolution={step.resolution}
          onChoose={({ entityId, name }) => {
            give(name, id => commitLinked(id, entityId, name))
            close()
          }}
          onCreate={() => {
            give(step.name, id => commitNew(id, step.name))
            close()
          }}
          onCancel={() => setStep('name')}
        />
      )}
    </Popover>
  )
}

/** "Clara" for "Carla" and "Rita Moore" for "Rita" mean whoever had that name. */
function isCorrection(former: string, name: string): boolean {
  if (isPlaceholderSpeakerLabel(former)) return false
  const left = [...name.toLowerCase()]
  const missing = [...former.toLowerCase()].filter(letter => {
    const at = left.indexOf(letter)
    if (at >= 0) left.splice(at, 1)
    return at < 0
  })
  return missing.length + left.length <= 1 || name.toLowerCase().startsWith(former.toLowerCase())
}

async function whoIs(name: string, speakerId: number): Promise<SpeakerResolution | null> {
  const { meetingId, resolvedParticipants } = useMeetingStore.getState()
  const linkedEntityIds = [...resolvedParticipants.values()].flatMap(({ entityId }) => entityId ?? [])
  const result = await resultOrNull(
    bridge()?.memory.resolveSpeaker({ name, meetingId, speakerId, linkedEntityIds }),
  )
  return (result?.success && result.data) || null
}
