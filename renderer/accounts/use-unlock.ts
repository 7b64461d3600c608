/*
 * Keeps what the unlock form needs: the typed fields, the current view and one error text. Key
 * setup, password and recovery code go through run, which lets one request through at a time and
 * puts its outcome into error; the browser sign-in goes through useBrowserHandoff, which gets the
 * same setError. The account is read once on mount and then follows onChanged, because
 * unlockWithPassword signs in with its email.
 */
import { useEffect, useState } from 'react'
import type { IpcResult } from '../../bridge/contract.ts'
import type { EncryptionStatus } from '../../bridge/e2ee.ts'
import { type AuthState, SIGNED_OUT } from '../../common/auth.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'
import { useBrowserHandoff } from './browser-handoff.ts'
import { useEncryptionStore } from './encryption-store.ts'
import { unlockErrorMessage } from './sign-in-messages.ts'

export type Unlock = ReturnType<typeof useUnlock>

/** The ways to open a locked account, and what the user has typed for them, which outlives every failure. */
export function useUnlock(status: EncryptionStatus | null) {
  const t = useTranslate()
  const [account, setAccount] = useState<AuthState>(SIGNED_OUT)
  const [view, setView] = useState<'password' | 'recovery'>('password')
  const [password, setPassword] = useState('')
  const [code, setCode] = useState('')
  const [askPassword, setAskPassword] = useState(false)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const browser = useBrowserHandoff(setError)

  useEffect(() => {
    const auth = bridge()?.auth
    void resultOf(auth?.getState()).then(result => {
      if (result.success && result.data) setAccount(result.data)
    })
    return auth?.onChanged(setAccount)
  }, [])
  // Only moves towards the recovery view. A later status without needsRecoveryCode changes
  // nothing, so the user can still go back with switchView.
  useEffect(() => {
    if (status?.needsRecoveryCode) setView('recovery')
  }, [status])
  const run = async (request: () => Promise<IpcResult<unknown>> | undefined) => {
    if (busy) return
    setBusy(true)
    setError('')
    const result = await resultOf(request())
    if (result.success) {
      // Awaited while busy is still set, so no second request can start before the encryption
      // state is read again.
      await useEncryptionStore.getState().refresh()
      setPassword('')
      setCode('')
    } else if (result.code === 'password_needed') {
      // Nothing is sent again here: the user adds the password and submits the code once more.
      setAskPassword(true)
      setError(t('e2ee.rcNeedPassword'))
    } else setError(unlockErrorMessage(failureReason(result), t))
    setBusy(false)
  }

  return {
    signedIn: account.signedIn,
    view,
    switchView: () => {
      setView(view === 'password' ? 'recovery' : 'password')
      setError('')
    },
    password,
    setPassword,
    code,
    setCode,
    askPassword,
    busy,
    browserBusy: browser.busy,
    error,
    setUpKeys: () => run(() => bridge()?.e2ee.setupMissingKeys(password)),
    unlockWithPassword: () => run(() => bridge()?.auth.signIn(account.email ?? '', password)),
    // A password typed in the other view stays out of the request until askPassword is set; an
    // empty one becomes undefined.
    unlockWithCode: () =>
      run(() => bridge()?.e2ee.unlockWithRecoveryCode(code.trim(), (askPassword && password) || undefined)),
    unlockInBrowser: () => browser.start('signin'),
  }
}
