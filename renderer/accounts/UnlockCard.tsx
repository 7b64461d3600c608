/*
 * Draws one card for three situations: first setup of keys, unlocking by password and unlocking by
 * recovery code. The gate passes the step, the account's status tells which ways exist, and
 * `unlock` holds the typed values, the chosen view and the actions. From these the card derives a
 * single form name, which then selects texts, fields and the submit handler together.
 */
import type { EncryptionStatus } from '../../bridge/e2ee.ts'
import { Button } from '../kit/Button.tsx'
import { Form } from '../kit/Form.tsx'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { TextField } from '../kit/TextField.tsx'
import type { TextKey } from '../texts/dictionary.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './EncryptionGate.module.css'
import { GateScreen, SignOut } from './GateScreen.tsx'
import type { Unlock } from './use-unlock.ts'

/**
 * The keys match the form names below, and `satisfies` checks every text key while keeping the
 * exact property names for the lookup.
 */
const texts = {
  setup: ['e2ee.setupTitle', 'e2ee.setupBody', 'e2ee.setupKeys'],
  password: ['e2ee.unlockTitle', 'e2ee.unlockBody', 'e2ee.unlock'],
  recovery: ['e2ee.rcEntryTitle', 'e2ee.rcEntryBody', 'e2ee.rcUnlock'],
} satisfies Record<string, [title: TextKey, body: TextKey, action: TextKey]>

interface UnlockCardProps {
  step: 'setup' | 'recovery' | 'password'
  status: EncryptionStatus
  unlock: Unlock
}

/** Asks for what opens the account: its password, or the recovery code where it has one. */
export function UnlockCard({ step, status, unlock }: UnlockCardProps) {
  const t = useTranslate()
  // In `standard` mode no code is offered, so `opensByCode` is false whatever `unlock.view` says.
  const hasCode = step !== 'setup' && status.mode !== 'standard'
  // an account that was made with Google or Apple has only the code
  const hasPassword = status.hasPasswordWrap || status.mode === null
  // Without a password the code form shows even if the view is still on the password. With both
  // available the view decides, not the step: step `recovery` with the view on the password shows
  // the password form. Example: mode `e2ee`, no password wrap, step `password` gives form
  // `recovery`, the text for accounts without a password, and no link to switch.
  const opensByCode = hasCode && (!hasPassword || unlock.view === 'recovery')
  const form = step === 'setup' ? 'setup' : opensByCode ? 'recovery' : 'password'
  const [title, body, action] = texts[form]
  const byCode = form === 'recovery'
  // Has the same keys as `texts`, so title, button and action can't drift apart. The form also
  // carries `key={form}`, which mounts it anew on a switch so that `autoFocus` works again.
  const run = {
    setup: unlock.setUpKeys,
    password: unlock.unlockWithPassword,
    recovery: unlock.unlockWithCode,
  }
  // A code of nothing but spaces counts as empty; a password is taken as typed, since spaces may
  // belong to it.
  const filled = byCode ? unlock.code.trim() : unlock.password
  return (
    <GateScreen title={t(title)} text={t(byCode && !hasPassword ? 'e2ee.rcEntryBodyNoPassword' : body)}>
      <Form key={form} className={styles.content} onSubmit={run[form]}>
        {byCode && (
          <TextField
            autoFocus
            className={styles.code}
            autoComplete="off"
            spellCheck={false}
            label={t('e2ee.rcEntryTitle')}
            placeholder={t('e2ee.rcPlaceholder')}
            value={unlock.code}
            onChange={unlock.setCode}
          />
        )}
        {(!byCode || unlock.askPassword) && (
          <TextField
            autoFocus
            type="password"
            autoComplete="current-password"
            label={t('e2ee.unlockPassword')}
            value={unlock.password}
            onChange={unlock.setPassword}
          />
        )}
        {unlock.error && <Message kind="error">{unlock.error}</Message>}
        <Button type="submit" disabled={unlock.busy || !filled}>
          {unlock.busy && <Spinner />}
          {t(action)}
        </Button>
      </Form>
      {byCode && (
        <>
          <Button
            type="button"
            variant="secondary"
            disabled={unlock.browserBusy}
            onClick={unlock.unlockInBrowser}
          >
            {unlock.browserBusy && <Spinner />}
            {t('e2ee.unlockInBrowser')}
          </Button>
          <p className={layout.small} role="status">
            {t(unlock.browserBusy ? 'auth.handoffWaiting' : 'e2ee.unlockInBrowserSub')}
          </p>
        </>
      )}
      <div className={styles.links}>
        {hasCode && hasPassword && (
          <Button type="button" variant="ghost" size="sm" onClick={unlock.switchView}>
            {t(byCode ? 'e2ee.usePassword' : 'e2ee.useRecoveryCode')}
          </Button>
        )}
        <SignOut />
      </div>
    </GateScreen>
  )
}
