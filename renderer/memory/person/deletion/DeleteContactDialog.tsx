/*
 * Leads the user through deleting a contact: choose a scope, review what goes and what stays, and
 * for a permanent deletion type the name. The chosen scope drives all that follows, from the
 * number of steps to the fields of the request. `canGoOn` guards both the button and the Enter
 * key, and nothing proceeds without a freshly fetched preview. After a successful reply the
 * outcome replaces the steps, and the dialog stays open until it is closed there.
 */
import { useState } from 'react'
import type { DeletionPreview, DeletionResult } from '../../../../common/memory/edits.ts'
import type { EntityMeeting } from '../../../../common/memory/views.ts'
import { Button } from '../../../kit/Button.tsx'
import { isComposing } from '../../../kit/behaviour/composing.ts'
import { useBusy } from '../../../kit/busy.ts'
import { Labelled } from '../../../kit/Labelled.tsx'
import layout from '../../../kit/layout.module.css'
import { Message } from '../../../kit/Message.tsx'
import { ModalDialog } from '../../../kit/ModalDialog.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { TextField } from '../../../kit/TextField.tsx'
import { useTranslate } from '../../../texts/language.tsx'
import { MemoryApi } from '../../client/api.ts'
import { changeMemory, reloadMemory, useMemoryQuery } from '../../client/query.ts'
import { BriefListSection, MutedNote } from '../../display/Sections.tsx'
import styles from './DeleteContactDialog.module.css'
import { confirmsName, deletionSummary, isReversible } from './deletion-rules.ts'
import { type DeletionChoice, ScopeChoice } from './ScopeChoice.tsx'

/**
 * All three are listed from the start, whatever the scope, though only a permanent deletion
 * reaches the third. Their index is the value of `step`.
 */
const steps = ['stepChoose', 'stepReview', 'stepConfirm'] as const

/**
 * `onDone` is called as soon as the deletion has succeeded, while the dialog still shows its
 * outcome; `onClose` is what ends the dialog. A parent that unmounts it in `onDone` would take
 * away the outcome and its undo button.
 */
interface DeleteContactDialogProps {
  entityId: string
  name: string
  meetings: EntityMeeting[]
  onClose: () => void
  onDone: (result: DeletionResult) => void
}

/** From hiding a contact to erasing it. No choice touches meetings, transcripts or recordings. */
export function DeleteContactDialog({ entityId, name, meetings, onClose, onDone }: DeleteContactDialogProps) {
  const t = useTranslate()
  const previewQuery = useMemoryQuery(['deletionPreview', entityId], memory =>
    memory.deletionPreview(entityId),
  )
  // Data cached from an earlier opening is ignored until a fetch made since this mount has
  // finished, so the user doesn't decide on old figures.
  const preview = previewQuery.isFetchedAfterMount ? previewQuery.data : undefined
  const [step, setStep] = useState(0)
  // Starts on a reversible scope. `meetingIds` may be empty here because `allMeetings` is on.
  const [choice, setChoice] = useState<DeletionChoice>({
    scope: 'remove_from_vault',
    allMeetings: true,
    meetingIds: [],
  })
  const [typed, setTyped] = useState('')
  const [failed, setFailed] = useState(false)
  const [result, setResult] = useState<DeletionResult | null>(null)
  const [running, run] = useBusy()
  const { scope, meetingIds } = choice
  // Ticked meetings stay in `choice` when the user moves to another scope or to all meetings, so
  // this flag, not the length of the list, decides whether they count.
  const picksMeetings = scope === 'unlink_meetings' && !choice.allMeetings
  // Steps count from 0: a permanent deletion ends at 2, the other scopes at 1, including the
  // deletion of AI memories, which can't be reversed either.
  const isLastStep = step === (scope === 'permanent' ? 2 : 1)
  // Picking meetings one by one needs at least one tick, and the name is asked for only at step 2.
  // The check on `running` keeps a second request from starting while the first is under way.
  const canGoOn =
    preview &&
    !running &&
    !(picksMeetings && meetingIds.length === 0) &&
    (step < 2 || confirmsName(typed, name))

  // An error from an earlier try is cleared first. `meetingIds` and `confirmName` are sent only
  // where they apply, so unlinking all meetings sends no list. On failure the step and the typed
  // name stay, ready for another try. On success the outcome is set before the parent is told, and
  // the reload is not waited for.
  const remove = async () => {
    setFailed(false)
    const reply = await run(
      MemoryApi.deleteEntity({
        entityId,
        scope,
        ...(picksMeetings && { meetingIds }),
        ...(scope === 'permanent' && { confirmName: typed.trim() }),
      }),
    )
    if (!reply.success) return setFailed(true)
    setResult(reply.data)
    onDone(reply.data)
    void reloadMemory()
  }

  return (
    <ModalDialog
      open
      title={t('memory.deletion.title', { name })}
      onClose={onClose}
      panelClassName={styles.panel}
    >
      <ol className={`${layout.small} ${styles.steps}`}>
        {steps.map((text, i) => (
          <li key={text} aria-current={i === step && !result ? 'step' : undefined}>
            {i + 1}. {t(`memory.deletion.${text}`)}
          </li>
        ))}
      </ol>
      {result ? (
        <Outcome result={result} name={name} onClose={onClose} />
      ) : (
        <>
          {!preview && !previewQuery.isError && (
            <MutedNote className={layout.fields}>
              <Spinner />
              {t('memory.deletion.loading')}
            </MutedNote>
          )}
          {step === 0 && (
            <ScopeChoice
              name={name}
              preview={preview}
              meetings={meetings}
              choice={choice}
              onChange={setChoice}
            />
          )}
          {step > 0 && preview && <Consequences key={step} choice={choice} preview={preview} />}
          {step === 2 && (
            <Labelled label={t('memory.deletion.typeName', { name })}>
              <TextField
                autoFocus
                autoComplete="off"
                spellCheck={false}
                value={typed}
                onChange={setTyped}
                onKeyDown={event => {
                  // Enter doesn't pass through the button, so its guard is repeated here. Repeats
                  // from a held key are ignored, and so is an Enter that belongs to an input
                  // method's composition, which would otherwise confirm a half-written name.
                  if (event.key === 'Enter' && !event.repeat && !isComposing(event) && canGoOn) void remove()
                }}
              />
            </Labelled>
          )}
          {(failed || previewQuery.isError) && (
            <Message kind="error">{t('memory.common.somethingWrong')}</Message>
          )}
          <div className={layout.buttons}>
            <Button
              variant="secondary"
              disabled={running}
              onClick={step === 0 ? onClose : () => setStep(step - 1)}
            >
              {t(step === 0 ? 'memory.common.cancel' : 'memory.deletion.back')}
            </Button>
            <Button
              // another button at each step: a key that is held down must not run through to the deletion
              key={step}
              variant={step === 0 || isReversible(scope) ? 'primary' : 'danger'}
              disabled={!canGoOn}
              onClick={() => (isLastStep ? void remove() : setStep(step + 1))}
            >
              {running && <Spinner />}
              {t(`memory.deletion.${isLastStep ? scope : 'continue'}`)}
            </Button>
          </div>
        </>
      )}
    </ModalDialog>
  )
}

/** Unless the step has a field, which takes it by itself. */
function takeFocus(heading: HTMLElement | null): void {
  // React calls this as a ref when the heading mounts, and with null when it goes, which the
  // optional chaining turns into nothing. The name field is a sibling of the heading, hence the
  // search in the parent. Consequences is keyed by step, so moving between steps 1 and 2 mounts a
  // new heading and runs this again.
  if (!heading?.parentElement?.querySelector('input')) heading?.focus()
}

function Consequences({
  choice: { scope, allMeetings, meetingIds },
  preview,
}: {
  choice: DeletionChoice
  preview: DeletionPreview
}) {
  const t = useTranslate()
  // With 12 meetings in the preview and 3 ticked, the summary says 3; with all meetings chosen it
  // says 12. Only the unlinking scope uses this number.
  const summary = deletionSummary(scope, preview, allMeetings ? preview.meetings : meetingIds.length)
  return (
    <>
      <h3 ref={takeFocus} tabIndex={-1} className={layout.strong}>
        {t(`memory.deletion.${scope}`)}
      </h3>
      {(['removed', 'kept'] as const).map(
        list =>
          summary[list].length > 0 && (
            <BriefListSection
              key={list}
              title={t(`memory.deletion.${list}`)}
              items={summary[list].map(({ key, params }) => t(key, params))}
            />
          ),
      )}
      {isReversible(scope) ? (
        <MutedNote>{t('memory.deletion.reversible')}</MutedNote>
      ) : (
        <p className={styles.irreversible}>{t('memory.deletion.irreversible')}</p>
      )}
    </>
  )
}

function Outcome({ result, name, onClose }: { result: DeletionResult; name: string; onClose: () => void }) {
  const t = useTranslate()
  // Scope and figures come from the reply, so the text tells what was done, not what the preview
  // foretold. The undo button appears only if the reply carries a token, and the dialog closes
  // once the undo call has resolved.
  const { scope, undoToken } = result
  const outcomes = {
    remove_from_vault: t('memory.deletion.doneRemove'),
    unlink_meetings: t('memory.deletion.doneUnlink', { n: result.unlinkedMeetings }),
    delete_ai_memories: t('memory.deletion.doneDeleteAi', { n: result.removedItems }),
    permanent: t('memory.deletion.donePermanent', { name }),
  }
  return (
    <>
      <Message>{outcomes[scope]}</Message>
      <MutedNote>{t('memory.deletion.keptAlways')}</MutedNote>
      <div className={layout.buttons}>
        {undoToken && (
          <Button
            variant="secondary"
            onClick={() => changeMemory(MemoryApi.undo({ undoToken })).then(onClose)}
          >
            {t('memory.common.undo')}
          </Button>
        )}
        <Button autoFocus onClick={onClose}>
          {t('memory.common.done')}
        </Button>
      </div>
    </>
  )
}
