import { useState } from 'react'
import { useEncryptionStore } from '../../accounts/encryption-store.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import { Section, SettingsBlock, SettingsRow } from '../../kit/Section.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { ChangePassword } from './ChangePassword.tsx'
import { NewRecoveryCode } from './NewRecoveryCode.tsx'
import { RevokeOldShares } from './RevokeOldShares.tsx'
import { TurnOffZeroAccess } from './TurnOffZeroAccess.tsx'
import { TurnOnZeroAccess } from './TurnOnZeroAccess.tsx'

const statusTexts = { standard: 'keyModes.stdStatus', e2ee: 'keyModes.zaStatusOn' } as const

export function SecuritySettings() {
  const t = useTranslate()
  const status = useEncryptionStore(store => store.status)
  const [noticeRead, setNoticeRead] = useState(false)
  const mode = status?.mode ?? null
  const isStandard = mode === 'standard'
  return (
    <Section title={t('e2ee.securityTitle')}>
      <SettingsBlock description={t(mode ? statusTexts[mode] : 'e2ee.encryptionOn')} />
      {isStandard && status?.optInInterrupted && !noticeRead && (
        <SettingsRow description={t('keyModes.zaInterrupted')}>
          <Button
            type="button"
            variant="accentSoft"
            onClick={() => {
              setNoticeRead(true)
              void resultOf(bridge()?.e2ee.clearOptInInterrupted())
            }}
          >
            {t('keyModes.zaClose')}
          </Button>
        </SettingsRow>
      )}
      {mode && (
        <SettingsRow
          title={t('keyModes.zaSwitchTitle')}
          description={t(isStandard ? 'keyModes.zaSwitchDesc' : 'keyModes.zaSwitchOffDesc')}
        >
          <TurnOnZeroAccess offered={isStandard} />
          <TurnOffZeroAccess offered={!isStandard} />
        </SettingsRow>
      )}
      {!isStandard && <NewRecoveryCode />}
      <ChangePassword />
      <RevokeOldShares />
    </Section>
  )
}
