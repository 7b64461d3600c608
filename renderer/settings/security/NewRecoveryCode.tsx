/*
 * Asks the backend for a new recovery code and hands it to the encryption store. The code isn't
 * shown here: this row displays its own error at most, and the store's `pendingCode` is what
 * passes the code on.
 */
import { useState } from 'react'
import { useEncryptionStore } from '../../accounts/encryption-store.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import layout from '../../kit/layout.module.css'
import { SettingsRow } from '../../kit/Section.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { failureReason } from '../../texts/refusal.ts'

export function NewRecoveryCode() {
  const t = useTranslate()
  const [busy, run] = useBusy()
  const [error, setError] = useState('')
  // An earlier error is cleared first. The button is disabled while the call runs, so a second
  // click can't ask for another code before the first has arrived. On failure `pendingCode` isn't
  // touched, and the reason goes below the description.
  const makeCode = async () => {
    setError('')
    const result = await run(resultOf(bridge()?.e2ee.regenerateRecoveryCode()))
    // the encryption gate shows every code that waits to be saved
    if (result.success) useEncryptionStore.setState({ pendingCode: result.data })
    else setError(failureReason(result) || t('settings.unknownError'))
  }
  return (
    <SettingsRow
      title={t('e2ee.regenerateRc')}
      description={
        <>
          {t('e2ee.regenerateRcDesc')}
          {error && (
            <p role="alert" className={layout.danger}>
              {error}
            </p>
          )}
        </>
      }
    >
      <Button variant="secondary" disabled={busy} onClick={makeCode}>
        {busy && <Spinner />}
        {t('e2ee.regenerateRc')}
      </Button>
    </SettingsRow>
  )
}
