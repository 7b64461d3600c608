import { useEffect, useState } from 'react'
import { answerIfOffered, answerOf } from '../../bridge/answer.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { Button } from '../../kit/Button.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { SettingsRow } from '../Section.tsx'
import styles from '../SettingsPage.module.css'

export function RevokeOldShares() {
  const t = useTranslate()
  const [offered, setOffered] = useState(false)
  const [busy, setBusy] = useState(false)
  const [outcome, setOutcome] = useState('')
  useEffect(() => {
    // the same service answers both
    void answerIfOffered(bridge()?.e2ee.migrationStatus()).then(answer => setOffered(answer !== null))
  }, [])
  if (!offered) return null

  const revoke = async () => {
    setBusy(true)
    setOutcome('')
    const answer = await answerOf(bridge()?.e2ee.revokeOldShares())
    setBusy(false)
    if (!answer.success || !answer.data) {
      return setOutcome((!answer.success && answer.error) || t('settings.unknownError'))
    }
    const { revoked, failed } = answer.data
    const failedPart = failed > 0 ? t('e2ee.revokeSharesFailedPart', { failed }) : ''
    setOutcome(t('e2ee.revokeSharesDone', { revoked, failedPart }))
  }
  return (
    <SettingsRow
      title={t('e2ee.revokeShares')}
      description={
        <>
          {t('e2ee.revokeSharesDesc')}
          <p role="status">{outcome}</p>
        </>
      }
    >
      <Button type="button" variant="dangerSoft" className={styles.destroys} disabled={busy} onClick={revoke}>
        {busy && <Spinner />}
        {t('e2ee.revokeShares')}
      </Button>
    </SettingsRow>
  )
}
