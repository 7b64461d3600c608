/*
 * Shows a speaker's name as a button that turns into a field, and asks who is meant when a new
 * name leaves that open. `NameEditor` closes itself on saving and passes `askWho` to
 * `renameSpeaker`. `askWho` returns a promise and puts a `Question` into state; the popover shows
 * it, and choosing, creating or dismissing settles the promise. Suggestions come from voice hints
 * first, then from the speaker directory.
 */
import { useEffect, useRef, useState } from 'react'
import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { SpeakerResolution } from '../../../common/memory/live.ts'
import { isOwnLabel, isPlaceholderSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import { useFocusBack } from '../../kit/behaviour/focus-back.ts'
import { Popover } from '../../kit/Popover.tsx'
import { IdentityChooser } from '../../speakers/IdentityChooser.tsx'
import { SoundsLikeButton } from '../../speakers/SoundsLikeButton.tsx'
import { SpeakerNameInput } from '../../speakers/SpeakerNameInput.tsx'
import { shownName } from '../../speakers/shown-name.ts'
import { useSpeakerDirectory } from '../../speakers/speaker-directory.ts'
import { useTranslate } from '../../texts/language.tsx'
import { useReview } from '../reviewed-meeting.ts'
import { type AskWho, renameSpeaker } from './rename-speaker.ts'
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
  const t = useTranslate()
  const shown = shownName(label)
  const [renaming, setRenaming] = useState(false)
  const focusBack = useFocusBack()
  const button = useRef<HTMLButtonElement>(null)
  const [question, setQuestion] = useState<Question | null>(null)
  // whoever goes to another page leaves it open
  useEffect(() => () => question?.answer(null), [question])
  const askWho: AskWho = resolution =>
    new Promise(resolve => {
      // The button is gone while the field is open or after the name has left the page. With
      // nothing to attach the popover to, the answer is null at once, so the caller doesn't wait
      // forever.
      const anchor = button.current
      if (!anchor) return resolve(null)
      // Just the first call decides, since a settled promise ignores later ones. Clearing the
      // question makes the effect's cleanup call this again with null, which therefore does no
      // harm to a choice.
      const answer: Question['answer'] = who => {
        resolve(who)
        setQuestion(null)
      }
      setQuestion({ anchor, resolution, answer })
    })
  if (renaming) {
    return (
      <span ref={focusBack.field} style={{ display: 'contents' }}>
        <NameEditor speakerId={speakerId} label={label} askWho={askWho} onEnd={() => setRenaming(false)} />
      </span>
    )
  }
  return (
    <>
      <button
        ref={element => {
          // React passes null here when the field takes the button's place, and `askWho` relies on
          // that.
          button.current = element
          focusBack.text(element)
        }}
        type="button"
        className={className}
        style={{ color }}
        title={shown}
        onClick={() => setRenaming(true)}
      >
        {shown}
      </button>
      {question && (
        <Popover
          open
          anchor={question.anchor}
          label={t('review.speakerName')}
          style={{ width: 300 }}
          onOpenChange={() => question.answer(null)}
          onOpenAutoFocus={event => event.preventDefault()}
          onFocusOutside={event => event.preventDefault()}
          // the user names the next speaker meanwhile
          onEscapeKeyDown={event => {
            // Escape pressed in an editable field is meant for that field, so the question stays
            // open.
            if ((event.target as Element).matches(':read-write')) event.preventDefault()
          }}
          onPointerDownOutside={event => {
            // A list of suggestions may lie outside the popover; picking from it must not count as
            // dismissing the question.
            if ((event.target as Element).closest('[role=listbox]')) event.preventDefault()
          }}
          onCloseAutoFocus={event => {
            event.preventDefault()
            // Focus returns to the name if nothing else holds it. Someone already typing in
            // another field keeps their place.
            if (document.activeElement === document.body) question.anchor.focus({ preventScroll: true })
          }}
        >
          <IdentityChooser
            name={shown}
            resolution={question.resolution}
            onChoose={question.answer}
            onCreate={() => question.answer('new')}
            onCancel={() => question.answer(null)}
          />
        </Popover>
      )}
    </>
  )
}

/**
 * An open question. `answer` must be called in the end, or the rename waiting for it never goes
 * on; null means that nobody was chosen.
 */
interface Question {
  anchor: HTMLElement
  resolution: SpeakerResolution
  answer: (who: Awaited<ReturnType<AskWho>>) => void
}

interface NameEditorProps {
  speakerId: number
  label: string
  askWho: AskWho
  onEnd: () => void
}

function NameEditor({ speakerId, label, askWho, onEnd }: NameEditorProps) {
  const t = useTranslate()
  const { people, store } = useSpeakerDirectory()
  // Without a recording path no sample can be played, and the field gets no handler for it.
  const sound = useReview(review => review.meeting?.audio_path)
  const speaker = useReview(review => review.meeting?.metadata.speakers.find(({ id }) => id === speakerId))
  // Blank hints are dropped before the lookup, and the others appear under their contacts' present
  // names.
  const hints = (speaker?.voiceHint ?? []).filter(name => name.trim()).map(name => presentName(store, name))
  // A button for the first hint is offered just while the label is a placeholder. For a speaker
  // with a real name the hints remain as suggestions.
  const hint = isPlaceholderSpeakerLabel(label) && hints[0]
  const save = (name: string) => {
    // The field closes first, so that the button is back as the anchor if the rename has to ask.
    onEnd()
    void renameSpeaker(speakerId, name, askWho, store?.profile?.name)
  }
  return (
    <SpeakerNameInput
      initialValue={label}
      people={[...hints.map(name => ({ name, aliases: [] })), ...people]}
      placeholder={t('review.speakerName')}
      onSave={save}
      onCancel={onEnd}
      onPlaySample={sound ? () => playSpeakerSample(speakerId) : undefined}
    >
      {hint && <SoundsLikeButton name={hint} onChoose={() => save(hint)} />}
    </SpeakerNameInput>
  )
}

/** The contact may have got another name since the voice was recognised. */
function presentName(store: VaultStore | null, name: string): string {
  // The user's own label is not looked up, and neither is anything before the store is there.
  const id = store && !isOwnLabel(name) && resolveEntityId(store, name, 'person')
  // A hint "Anna" that resolves to a contact now called "Anna Berg" gives "Anna Berg"; with no
  // match or an empty contact name, "Anna" stays.
  return (id && store.entities[id]?.name) || name
}
