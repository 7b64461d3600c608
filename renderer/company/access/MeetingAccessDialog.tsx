/*
 * Asks who may see a meeting and hands the answer to the caller's `save`. Level, people and the
 * tick for remembering are state of the dialog until `confirm` makes a `VisibilityChoice` of the
 * first two and runs `save`. On success `onSaved` gets the result together with that choice. The
 * dialog doesn't close itself then: the caller has to stop rendering it.
 */
import { useState } from 'react'
import type { CompanyResult } from '../../../common/company/errors.ts'
import type { MemberMe } from '../../../common/company/identity.ts'
import type { VisibilityChoice } from '../../../common/company/visibility.ts'
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { Check } from '../controls/Fields.tsx'
import { useCompanyAction } from '../controls/requests.ts'
import styles from './access.module.css'
import { choiceOfLevel, pickerLevelOf } from './choice.ts'
import { MeetingAccessPicker } from './MeetingAccessPicker.tsx'

interface MeetingAccessDialogProps<Saved> {
  me: MemberMe
  /** Null while nobody knows what the meeting has: then nothing is ticked. */
  initial: VisibilityChoice | null
  /**
   * Only picks the text of the confirm button.
   */
  mode?: 'start' | 'save'
  /**
   * Without it `save` gets false as its second argument, although `remember` starts as true.
   */
  offerRemember?: boolean
  /**
   * Begins with the level `people` whatever `initial` says, but still takes over the participants
   * of `initial`.
   */
  startOnPeople?: boolean
  /** When it fails the dialog says so and stays open. */
  save: (choice: VisibilityChoice, remember: boolean) => Promise<CompanyResult<Saved>>
  onSaved: (saved: Saved, choice: VisibilityChoice) => void
  onClose: () => void
}

export function MeetingAccessDialog<Saved>(props: MeetingAccessDialogProps<Saved>) {
  const {
    me,
    initial,
    mode = 'save',
    offerRemember = false,
    startOnPeople = false,
    save,
    onSaved,
    onClose,
  } = props
  const t = useTranslate()
  // `useState` reads its argument at the first render only, so a later change of `initial` doesn't
  // overwrite what the user has ticked in an open dialog. With `initial` null the level is null
  // too, and the confirm button stays disabled.
  const [level, setLevel] = useState(startOnPeople ? 'people' : initial && pickerLevelOf(initial))
  const [participants, setParticipants] = useState(initial?.participants ?? [])
  const [needsPeople, setNeedsPeople] = useState(false)
  const [remember, setRemember] = useState(true)
  const { busy, error, run } = useCompanyAction()

  const confirm = () => {
    if (!level) return
    // The level `people` with an empty list never reaches `save`; the user gets a message instead.
    if (level === 'people' && participants.length === 0) return setNeedsPeople(true)
    // Made once per confirmation, so `onSaved` gets the very choice that was saved, even if the
    // picker changes while the request runs.
    const choice = choiceOfLevel(level, participants)
    void run(
      () => save(choice, offerRemember && remember),
      saved => onSaved(saved, choice),
    )
  }
  return (
    <ModalDialog
      open
      title={t('company.meetingAccess.promptTitle')}
      description={t('company.meetingAccess.promptBody', { org: me.org.name })}
      closeLabel={t('company.meetingAccess.cancel')}
      onClose={onClose}
    >
      <MeetingAccessPicker
        me={me}
        chosen={level}
        participants={participants}
        onChange={(level, participants) => {
          setLevel(level)
          setParticipants(participants)
          // Any change in the picker takes the message away, even if the list is still empty; the
          // next confirmation checks again.
          setNeedsPeople(false)
        }}
      />
      {offerRemember && (
        <Check checked={remember} onChange={() => setRemember(!remember)}>
          {t('company.meetingAccess.remember')}
          <span className={styles.description}>{t('company.meetingAccess.rememberHint')}</span>
        </Check>
      )}
      {needsPeople && <Message kind="error">{t('company.meetingAccess.needPeople')}</Message>}
      {error && <Message kind="error">{t('company.meetingAccess.failed')}</Message>}
      <div className={layout.buttons}>
        <Button variant="secondary" disabled={busy} onClick={onClose}>
          {t('company.meetingAccess.cancel')}
        </Button>
        <Button disabled={busy || !level} onClick={confirm}>
          {t(`company.meetingAccess.${mode}`)}
        </Button>
      </div>
    </ModalDialog>
  )
}
