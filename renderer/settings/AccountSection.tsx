/*
 * Shows who is signed in and offers a sync by hand and signing out. One line of text under the
 * address carries the progress and then the result of the sync, and it is a status region so that
 * screen readers announce it.
 */
import { LogOut, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { useBusy } from '../kit/busy.ts'
import { Section, SettingsRow } from '../kit/Section.tsx'
import { useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'

export function AccountSection({ email }: { email: string | null }) {
  const t = useTranslate()
  const [line, setLine] = useState('')
  // The flag that run keeps for the sync disables its button, so a second sync can't be started by
  // a click meanwhile.
  const [syncing, run] = useBusy()

  const syncNow = async () => {
    setLine(t('settings.syncing'))
    const result = await run(resultOf(bridge()?.sync.pullNow()))
    // The fields of the result fill the placeholders of the text. The return keeps the failure
    // text below from replacing it.
    if (result.success) return setLine(t('settings.syncedResult', { ...result.data }))
    setLine(t('settings.syncFailed', { error: failureReason(result) || t('settings.unknownError') }))
  }
  return (
    <Section title={t('settings.account')}>
      <SettingsRow
        title={email ?? t('settings.signedIn')}
        description={<span role="status">{line || t('settings.accountDesc')}</span>}
      >
        <Button variant="secondary" disabled={syncing} onClick={syncNow}>
          <RefreshCw size={16} aria-hidden />
          {t(syncing ? 'settings.syncing' : 'settings.syncNow')}
        </Button>
        <Button variant="ghost" onClick={() => resultOf(bridge()?.auth.signOut())}>
          <LogOut size={16} aria-hidden />
          {t('settings.signOut')}
        </Button>
      </SettingsRow>
    </Section>
  )
}
