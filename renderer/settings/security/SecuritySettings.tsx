/*
 * Gathers the security settings and shows the encryption mode once the backend has confirmed it.
 * On opening, `ask` refreshes the mode; the result moves `check` on, while the mode itself is read
 * from the encryption store. What depends on the mode, the switch and the new recovery code, waits
 * for that, whereas the password and the old shares are offered regardless.
 */
import { useEffect, useState } from 'react'
import { useEncryptionStore } from '../../accounts/encryption-store.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import { Section, SettingsBlock, SettingsRow } from '../../kit/Section.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { ChangePassword } from './ChangePassword.tsx'
import { NewRecoveryCode } from './NewRecoveryCode.tsx'
import { RevokeOldShares } from './RevokeOldShares.tsx'
import { ZeroAccessSwitch } from './ZeroAccessSwitch.tsx'

/**
 * Where the last question to the backend stands, not which mode it found.
 */
type Check = 'asking' | 'known' | 'failed'

const statusTexts = { standard: 'keyModes.stdStatus', e2ee: 'keyModes.zaStatusOn' } as const

export function SecuritySettings() {
  const t = useTranslate()
  const status = useEncryptionStore(store => store.status)
  const [noticeRead, setNoticeRead] = useState(false)
  const [check, setCheck] = useState<Check>('asking')
  // Also serves the retry button. Going back to 'asking' replaces the failure row with the
  // checking text.
  const ask = async () => {
    setCheck('asking')
    const result = await resultOf(bridge()?.e2ee.refreshMode())
    setCheck(result.success ? 'known' : 'failed')
  }
  // Asked once each time the section is mounted. `void` drops the promise, because an effect may
  // return nothing but a cleanup function.
  useEffect(() => void ask(), [])
  // another device may have changed it, so nothing is claimed that the backend hasn't just confirmed
  const mode = (check === 'known' && status?.mode) || null
  // Also false while the mode is null; the markup that reads it as "on" sits behind a test of
  // `mode`.
  const isStandard = mode === 'standard'
  // The switch keeps its place when the mode flips, so its dialog survives to show the closing
  // step. Rendering it in two branches or under a key made from the mode would throw that step
  // away.
  return (
    <Section title={t('e2ee.securityTitle')}>
      {check === 'failed' ? (
        <SettingsRow description={t('keyModes.notChecked')}>
          <Button variant="secondary" onClick={() => void ask()}>
            {t('keyModes.zaTryAgain')}
          </Button>
        </SettingsRow>
      ) : (
        <SettingsBlock
          description={mode ? t(statusTexts[mode]) : check === 'asking' && t('keyModes.checking')}
        />
      )}
      {isStandard && status?.optInInterrupted && !noticeRead && (
        <SettingsRow description={t('keyModes.zaInterrupted')}>
          <Button
            variant="accentSoft"
            onClick={() => {
              // Hides the notice at once, without waiting for the backend, whose answer isn't
              // used.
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
          <ZeroAccessSwitch isOn={!isStandard} />
        </SettingsRow>
      )}
      {mode === 'e2ee' && <NewRecoveryCode />}
      <ChangePassword />
      <RevokeOldShares />
    </Section>
  )
}
