/*
 * Lets the user add a contact by typing or dictating a name or a few sentences. The dialog owns
 * the draft and the submission; the form edits the draft through onChange, and routeQuickInput
 * works out from its text whether it is a name or details. That route is previewed, can be
 * overruled by the user, and is what addContact receives. The outcome is written back into the
 * draft, where the form shows it.
 */
import { UserCheck } from 'lucide-react'
import { type RefObject, useEffect, useEffectEvent, useId, useRef } from 'react'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import { Tag } from '../../kit/Chip.tsx'
import { labelClass, textareaClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { MutedNote, SectionLabel } from '../../memory/display/Sections.tsx'
import { useKeptState } from '../../store/kept-state.ts'
import { openContact } from '../../store/navigation.ts'
import { useTranslate } from '../../texts/language.tsx'
import { VoiceButton } from '../../voice-note/VoiceButton.tsx'
import { useVoiceDictation } from '../../voice-note/voice-dictation.ts'
import { type AddResult, addContact } from './add-contact.ts'
import { type QuickInputRoute, routeQuickInput } from './quick-input.ts'
import styles from './VaultAddDialog.module.css'

type ManualRoute = 'directPerson' | 'extractDetails'

/**
 * An absent manualRoute leaves the choice to routeQuickInput. The result holds the outcome of a
 * submission or the failure of a dictation.
 */
interface Draft {
  text: string
  manualRoute?: ManualRoute
  result?: AddResult
}

const EMPTY: Draft = { text: '' }

/**
 * Has no entry for 'idle', so the state must be checked before a text is looked up.
 */
const VOICE_STATUS = {
  preparing: 'add.voiceStarting',
  recording: 'add.voiceRecording',
  transcribing: 'add.voiceTranscribing',
} as const
const VOICE_FAILURES = {
  microphone: 'add.microphoneFailed',
  empty: 'add.voiceTooShort',
  tooShort: 'add.voiceTooShort',
  failed: 'add.voiceFailed',
} as const

/** Keeps its draft between openings. A recording belongs to the form, and so ends when the dialog closes. */
export function VaultAddDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const t = useTranslate()
  const field = useRef<HTMLTextAreaElement>(null)
  const [draft, setDraft] = useKeptState<Draft>('contact to add', EMPTY)
  const [submitting, run] = useBusy()
  // it told what happened here, and the user has seen it
  const forgetResult = useEffectEvent(() => setDraft(now => ({ ...now, result: undefined })))
  // Does its work in the cleanup alone: on unmount it drops the result but keeps the text and the
  // chosen route. The effect event reads the current setter without becoming a dependency, which
  // would run the cleanup too early.
  useEffect(() => () => forgetResult(), [])

  // Clears the old result first, so that it does not stand beside the new request. Success empties
  // the text and the manual route and keeps just the result; an error puts back the draft as it
  // was at the start, ready to be corrected. The text field is disabled in between, so no typing
  // is lost.
  async function submit(route: QuickInputRoute) {
    setDraft({ ...draft, result: undefined })
    const result = await run(addContact(route, t))
    setDraft(result.kind === 'success' ? { text: '', result } : { ...draft, result })
  }
  return (
    <ModalDialog
      open={open}
      title={t('add.title')}
      description={t('add.description')}
      closeLabel={t('dialog.closeLabel')}
      initialFocusRef={field}
      onClose={onClose}
    >
      <AddForm field={field} draft={draft} submitting={submitting} onChange={setDraft} onSubmit={submit} />
    </ModalDialog>
  )
}

interface AddFormProps {
  field: RefObject<HTMLTextAreaElement | null>
  draft: Draft
  submitting: boolean
  onChange: (draft: Draft) => void
  onSubmit: (route: QuickInputRoute) => void
}

/**
 * Holds no draft of its own. Each change hands over a complete replacement, so a field left out is
 * cleared: typing passes the text alone and thereby drops the manual route and the old result.
 */
function AddForm({ field, draft, submitting, onChange, onSubmit }: AddFormProps) {
  const t = useTranslate()
  const fieldId = useId()
  // Spoken words are appended: "Ada" and then "leads design" give "Ada leads design", and the
  // outer trim removes the leading space when the field was empty. A failure keeps the text and is
  // shown like a failed submission.
  const voice = useVoiceDictation(
    spoken => onChange({ text: `${draft.text.trim()} ${spoken.trim()}`.trim() }),
    failure => onChange({ ...draft, result: { kind: 'error', message: t(VOICE_FAILURES[failure]) } }),
  )
  const { text, manualRoute, result } = draft
  // Worked out on each render instead of being stored, so the preview and the submission cannot
  // disagree.
  const route = routeQuickInput(text, { manualRoute })
  // Typing and submitting are held back during dictation too, because the transcript will be
  // joined to the text that is there. The voice button is disabled just by a submission, as it
  // must still be able to stop a recording.
  const working = submitting || voice.state !== 'idle'
  const entityId = result?.entityId
  // A new result moves the focus to the field, for a correction or the next contact.
  useEffect(() => {
    if (result) field.current?.focus()
  }, [result, field])

  // Removes the old message before the voice status appears, and leaves the text to be continued.
  function toggleVoice() {
    onChange({ ...draft, result: undefined })
    voice.toggle()
  }
  // Focuses the field directly, since the effect above acts when a result arrives, not when one is
  // removed.
  function addAnother() {
    onChange({ text: '' })
    field.current?.focus()
  }
  return (
    <>
      <div>
        <label htmlFor={fieldId} className={labelClass}>
          {t('add.inputLabel')}
        </label>
        <div className={`${layout.row} ${styles.input}`}>
          <textarea
            id={fieldId}
            ref={field}
            className={textareaClass}
            placeholder={t('add.placeholder')}
            disabled={working}
            value={text}
            onChange={event => onChange({ text: event.target.value })}
          />
          <VoiceButton
            iconOnly
            label={t(voice.state === 'preparing' ? 'add.stopVoiceInput' : 'add.startVoiceInput')}
            {...voice}
            disabled={submitting}
            toggle={toggleVoice}
          />
        </div>
      </div>
      {voice.state !== 'idle' && <MutedNote role="status">{t(VOICE_STATUS[voice.state])}</MutedNote>}
      <RoutePreview route={route} onChoose={manualRoute => onChange({ ...draft, manualRoute })} />
      {result?.kind === 'error' && <Message kind="error">{result.message}</Message>}
      {result?.kind === 'success' && (
        <div className={layout.wrap}>
          {entityId && !result.existed ? (
            <Tag role="status" tone="accent" icon={UserCheck}>
              {result.message}
            </Tag>
          ) : (
            <Message>{result.message}</Message>
          )}
          {entityId && (
            <Button variant="secondary" size="sm" onClick={() => openContact(entityId)}>
              {t(result.existed ? 'memory.common.open' : 'add.addDetails')}
            </Button>
          )}
          <Button variant="secondary" size="sm" onClick={addAnother}>
            {t('add.addAnother')}
          </Button>
        </div>
      )}
      <div className={layout.buttons}>
        <Button disabled={working || route.route === 'empty'} onClick={() => onSubmit(route)}>
          {t(submitting ? 'add.adding' : 'add.submit')}
        </Button>
      </div>
    </>
  )
}

/**
 * Shows which way the text will be taken and lets the user choose the other. The name shown is the
 * input with its spaces tidied, just as it will be submitted.
 */
function RoutePreview({
  route: { route, input },
  onChoose,
}: {
  route: QuickInputRoute
  onChoose: (route: ManualRoute) => void
}) {
  const t = useTranslate()
  // The pressed state follows the route in force, so the automatic choice is marked as well. A
  // click fixes the route until the text changes.
  const choice = (value: ManualRoute, text: string) => (
    <button type="button" aria-pressed={route === value} onClick={() => onChoose(value)}>
      <span className={layout.twoLines}>{text}</span>
    </button>
  )
  return (
    <div className={layout.list}>
      <SectionLabel>{t('add.previewLabel')}</SectionLabel>
      {route === 'empty' ? (
        <MutedNote>{t('add.previewEmpty')}</MutedNote>
      ) : (
        <div className={styles.routes}>
          {choice('directPerson', t('add.previewPerson', { name: input }))}
          {choice('extractDetails', t('add.previewDetails'))}
        </div>
      )}
    </div>
  )
}
