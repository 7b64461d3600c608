/*
 * Changes the account's password, or sets the first one for an account that has none. The
 * encryption status decides which of the two it is, and with that the titles, the fields and the
 * closing message. Submitting sends both values over the bridge; the form is locked meanwhile, and
 * the answer ends up in one notice below it.
 */
import { useState } from 'react'
import { useEncryptionStore } from '../../accounts/encryption-store.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import { Form } from '../../kit/Form.tsx'
import { Message } from '../../kit/Message.tsx'
import { SettingsBlock } from '../../kit/Section.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { failureReason } from '../../texts/refusal.ts'
import styles from '../SettingsPage.module.css'

export function ChangePassword() {
  const t = useTranslate()
  const [current, setCurrent] = useState('')
  const [next, setNext] = useState('')
  const [busy, run] = useBusy()
  const status = useEncryptionStore(store => store.status)
  // an account that was made with Google or Apple has none until one is set here
  const isFirst = Boolean(status?.mode && !status.hasPasswordWrap)
  const [notice, setNotice] = useState<{ kind: 'info' | 'error'; text: string } | null>(null)

  // Both fields are emptied on success alone. After a refusal the input stays, so a mistyped
  // current password can be corrected without entering the new one again.
  const change = async () => {
    // Takes away the last answer, so an old error doesn't stand beside a running try.
    setNotice(null)
    const result = await run(resultOf(bridge()?.auth.changePassword(current, next)))
    if (!result.success)
      return setNotice({ kind: 'error', text: failureReason(result) || t('settings.unknownError') })
    setCurrent('')
    setNext('')
    // `isFirst` is the value from the render that was submitted. Even if the status has been
    // updated during the wait, a first password is still reported as set, not as changed.
    setNotice({ kind: 'info', text: t(isFirst ? 'e2ee.passwordSet' : 'e2ee.passwordChanged') })
  }
  // A plain function that returns an element, not a component. A component defined in here would
  // be a new type in each render, and the field would lose its focus while typing.
  const field = (label: string, value: string, set: (value: string) => void, fill: string) => (
    <TextField type="password" autoComplete={fill} label={label} value={value} onChange={set} />
  )
  // The current password is asked for and required unless `isFirst` holds. A status that isn't
  // known yet counts as not first, so the field shows then as well.
  return (
    <SettingsBlock title={t(isFirst ? 'e2ee.setPassword' : 'e2ee.changePasswordTitle')}>
      <Form className={styles.fields} onSubmit={change}>
        {!isFirst && field(t('e2ee.currentPassword'), current, setCurrent, 'current-password')}
        {field(t('e2ee.newPassword'), next, setNext, 'new-password')}
        <Button type="submit" variant="secondary" disabled={busy || !(current || isFirst) || !next}>
          {busy && <Spinner />}
          {t(isFirst ? 'e2ee.setPassword' : 'e2ee.changePassword')}
        </Button>
      </Form>
      {notice && <Message kind={notice.kind}>{notice.text}</Message>}
    </SettingsBlock>
  )
}
