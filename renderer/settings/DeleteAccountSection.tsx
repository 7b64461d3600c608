/*
 * Deletes the user's account after a warning and a typed confirmation. At first only a row with a
 * button shows; opening it puts a panel in its place that lists what goes and asks for the
 * account's email address. The panel sends the typed address over the bridge and turns the outcome
 * that comes back into a message. Closing the panel drops what was typed and any message, because
 * that state lives in the panel.
 */
import { useState } from 'react'
import { type AccountDeletionOutcome, emailsMatch } from '../../common/auth.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Form } from '../kit/Form.tsx'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { Section, SettingsBlock, SettingsRow } from '../kit/Section.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { TextField } from '../kit/TextField.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './DeleteAccountSection.module.css'
import pageStyles from './SettingsPage.module.css'

/**
 * The satisfies clause makes the compiler demand a text for each outcome, so a new outcome can't
 * be added without one. With "as const" the values stay exact text keys.
 */
const outcomeTexts = {
  deleted: 'accountDelete.done',
  ownsTeam: 'accountDelete.ownsTeam',
  partial: 'accountDelete.partial',
  expired: 'accountDelete.expired',
  mismatch: 'accountDelete.mismatch',
  unavailable: 'accountDelete.unavailable',
  error: 'accountDelete.error',
} as const satisfies Record<AccountDeletionOutcome, string>

export function DeleteAccountSection({ email }: { email: string }) {
  const t = useTranslate()
  const [open, setOpen] = useState(false)
  return (
    <Section title={t('accountDelete.title')}>
      {open ? (
        <DeletePanel email={email} onClose={() => setOpen(false)} />
      ) : (
        <SettingsRow description={t('accountDelete.desc')}>
          <Button
            type="button"
            variant="dangerSoft"
            className={pageStyles.destroys}
            onClick={() => setOpen(true)}
          >
            {t('accountDelete.open')}
          </Button>
        </SettingsRow>
      )}
    </Section>
  )
}

/**
 * Submitting needs three things at once: no deletion running or done, no recording, and a typed
 * address that matches the account's.
 */
function DeletePanel({ email, onClose }: { email: string; onClose: () => void }) {
  const t = useTranslate()
  // Any state but idle counts as a recording here. It blocks the deletion and shows a message that
  // says why.
  const recording = useMeetingStore(store => store.state !== 'idle')
  const [typed, setTyped] = useState('')
  const [deleting, setDeleting] = useState(false)
  const [outcome, setOutcome] = useState<AccountDeletionOutcome | null>(null)
  // Locks the field and the submit button during the deletion and for good after success. Any
  // other outcome unlocks them for another try. The cancel button is locked only while the
  // deletion runs.
  const isOver = deleting || outcome === 'deleted'

  const deleteAccount = async () => {
    setDeleting(true)
    // Takes away the message of an earlier try, so that it doesn't stand beside the spinner of
    // this one.
    setOutcome(null)
    // The address goes along as it was typed, not as the account has it. A failed call, or one
    // without an outcome, ends up as "error" below.
    const result = await resultOf(bridge()?.account.delete(typed))
    // once it is deleted, the sign-in screen takes this page's place and says so
    setOutcome((result.success && result.data?.outcome) || 'error')
    setDeleting(false)
  }
  return (
    <SettingsBlock>
      <Form className={layout.stack} onSubmit={deleteAccount}>
        <p>{t('accountDelete.intro')}</p>
        <ul className={styles.items}>
          <li>{t('accountDelete.itemMeetings')}</li>
          <li>{t('accountDelete.itemShares')}</li>
          <li>{t('accountDelete.itemMemory')}</li>
          <li>{t('accountDelete.itemKeys')}</li>
          <li>{t('accountDelete.itemSignIn')}</li>
        </ul>
        <p className={styles.permanent}>{t('accountDelete.permanent')}</p>
        <p>{t('accountDelete.localFiles')}</p>
        {recording && <Message>{t('accountDelete.blockedRecording')}</Message>}
        <label className={styles.label}>
          {t('accountDelete.typeEmail', { email })}
          <TextField
            type="email"
            autoComplete="off"
            spellCheck={false}
            disabled={isOver}
            value={typed}
            onChange={setTyped}
          />
        </label>
        {outcome && (
          <Message kind={outcome === 'deleted' ? 'info' : 'error'}>{t(outcomeTexts[outcome])}</Message>
        )}
        <div className={layout.fields}>
          <Button type="submit" variant="danger" disabled={isOver || recording || !emailsMatch(typed, email)}>
            {deleting && <Spinner />}
            {t(deleting ? 'accountDelete.deleting' : 'accountDelete.confirm')}
          </Button>
          <Button type="button" variant="secondary" disabled={deleting} onClick={onClose}>
            {t('accountDelete.cancel')}
          </Button>
        </div>
      </Form>
    </SettingsBlock>
  )
}
