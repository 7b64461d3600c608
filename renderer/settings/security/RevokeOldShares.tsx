/*
 * Revokes old shares with one click and tells in the same row how it went. One text state serves
 * both the refusal and the summary, as a new run replaces whatever was there.
 */
import { useState } from 'react'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import { SettingsRow } from '../../kit/Section.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { failureReason } from '../../texts/refusal.ts'
import styles from '../SettingsPage.module.css'

export function RevokeOldShares() {
  const t = useTranslate()
  const [busy, run] = useBusy()
  const [outcome, setOutcome] = useState('')
  const revoke = async () => {
    setOutcome('')
    const result = await run(resultOf(bridge()?.e2ee.revokeOldShares()))
    if (!result.success) return setOutcome(failureReason(result) || t('settings.unknownError'))
    const { revoked, failed } = result.data
    // A call that succeeds may still have left some shares in place. With 5 revoked and 2 failed,
    // the part about the 2 is put into the summary; with none failed it stays blank.
    const failedPart = failed > 0 ? t('e2ee.revokeSharesFailedPart', { failed }) : ''
    setOutcome(t('e2ee.revokeSharesDone', { revoked, failedPart }))
  }
  // The status paragraph is there before it has a text, so that the later outcome is announced.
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
      <Button variant="dangerSoft" className={styles.destroys} disabled={busy} onClick={revoke}>
        {busy && <Spinner />}
        {t('e2ee.revokeShares')}
      </Button>
    </SettingsRow>
  )
}
