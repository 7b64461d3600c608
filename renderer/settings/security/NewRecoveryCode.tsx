import { useState } from 'react'
import { useEncryptionStore } from '../../accounts/encryption-store.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import { SettingsRow } from '../../kit/Section.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { failureReason } from '../../texts/refusal.ts'
import styles from '../SettingsPage.module.css'

export function NewRecoveryCode() {
  const t = useTranslate()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const makeCode = async () => {
    setBusy(true)
    setError('')
    const result = await resultOf(bridge()?.e2ee.regenerateRecoveryCode())
    // the encryption gate shows every code that waits to be saved
    if (result.success && result.data) useEncryptionStore.setState({ pendingCode: result.data })
    else setError((!result.success && failureReason(result)) || t('settings.unknownError'))
    setBusy(false)
  }
  return (
    <SettingsRow
      title={t('e2ee.regenerateRc')}
      description={
        <>
          {t('e2ee.regenerateRcDesc')}
          {error && (
            <p role="alert" className={styles.failure}>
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
