import type { EncryptionStatus } from '../../bridge/e2ee.ts'
import { Button } from '../kit/Button.tsx'
import { inputClass } from '../kit/fields.ts'
import { Message } from '../kit/Message.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import type { TextKey } from '../texts/dictionary.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './EncryptionGate.module.css'
import { GateScreen, SignOut } from './GateScreen.tsx'
import type { Unlock } from './use-unlock.ts'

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
  const hasCode = step !== 'setup' && status.mode !== 'standard'
  // an account that was made with Google or Apple has only the code
  const hasPassword = status.hasPasswordWrap || status.mode === null
  const opensByCode = hasCode && (!hasPassword || unlock.view === 'recovery')
  const form = step === 'setup' ? 'setup' : opensByCode ? 'recovery' : 'password'
  const [title, body, action] = texts[form]
  const byCode = form === 'recovery'
  const run = {
    setup: unlock.setUpKeys,
    password: unlock.unlockWithPassword,
    recovery: unlock.unlockWithCode,
  }
  const filled = byCode ? unlock.code.trim() : unlock.password
  return (
    <GateScreen title={t(title)} text={t(byCode && !hasPassword ? 'e2ee.rcEntryBodyNoPassword' : body)}>
      <form
        key={form}
        className={styles.content}
        onSubmit={event => {
          event.preventDefault()
          void run[form]()
        }}
      >
        {byCode && (
          <input
            // biome-ignore lint/a11y/noAutofocus: the one thing to do here
            autoFocus
            className={styles.code}
            autoComplete="off"
            spellCheck={false}
            placeholder={t('e2ee.rcPlaceholder')}
            aria-label={t('e2ee.rcEntryTitle')}
            value={unlock.code}
            onChange={event => unlock.setCode(event.target.value)}
          />
        )}
        {(!byCode || unlock.askPassword) && (
          <input
            // biome-ignore lint/a11y/noAutofocus: the one thing to do here
            autoFocus
            type="password"
            autoComplete="current-password"
            className={inputClass}
            placeholder={t('e2ee.unlockPassword')}
            aria-label={t('e2ee.unlockPassword')}
            value={unlock.password}
            onChange={event => unlock.setPassword(event.target.value)}
          />
        )}
        {unlock.error && <Message kind="error">{unlock.error}</Message>}
        <Button type="submit" disabled={unlock.busy || !filled}>
          {unlock.busy && <Spinner />}
          {t(action)}
        </Button>
      </form>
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
          <p className={styles.hint} role="status">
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
