import { LogOut, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Section, SettingsRow } from '../kit/Section.tsx'
import { useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'

export function AccountSection({ email }: { email: string | null }) {
  const t = useTranslate()
  const [line, setLine] = useState('')
  const [syncing, setSyncing] = useState(false)

  const syncNow = async () => {
    setSyncing(true)
    setLine(t('settings.syncing'))
    const result = await resultOf(bridge()?.sync.pullNow())
    setSyncing(false)
    if (result.success && result.data) setLine(t('settings.syncedResult', { ...result.data }))
    else {
      const error = (!result.success && failureReason(result)) || t('settings.unknownError')
      setLine(t('settings.syncFailed', { error }))
    }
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
