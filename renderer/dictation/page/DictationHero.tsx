/*
 * Heads the dictation page with one of two cards, chosen from the current status. While something
 * stands in the way of dictating, the card names the obstacle and offers the step that removes it;
 * otherwise it explains the keys and has a box to practise in. Neither card changes the status
 * itself: the buttons and the switch call enableDictation or onSetup, and the card changes when a
 * new state comes in.
 */
import { useState } from 'react'
import type { DictationStatus } from '../../../common/dictation/status.ts'
import { Button } from '../../kit/Button.tsx'
import { Card } from '../../kit/Card.tsx'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { SwitchRow } from '../../kit/SettingRows.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { enableDictation } from '../dictation-state.ts'
import { KeyCaps, TextWithKeyCaps } from '../keys/KeyCaps.tsx'
import { holdVariant, useBindingLabel } from '../keys/trigger-text.ts'
import { PracticeBox } from '../PracticeBox.tsx'
import { lacksPermission, needsPermissions, PermissionRows } from '../sections/PermissionRows.tsx'
import styles from './DictationPage.module.css'

interface HeroProps {
  state: DictationStatus
  onSetup: () => void
}

export function DictationHero({ state, onSetup }: HeroProps) {
  // All three must hold, so turning dictation off or losing a permission brings the invitation
  // back.
  const isReady = state.settings.enabled && state.available && !lacksPermission(state)
  return (
    <Card className={classNames(layout.stack, styles.hero)}>
      {isReady ? <HowTo state={state} /> : <Invitation state={state} onSetup={onSetup} />}
    </Card>
  )
}

function Invitation({ state, onSetup }: HeroProps) {
  const t = useTranslate()
  const { onboarded, enabled } = state.settings
  // The order matters: a user who never finished the setup is sent there even if dictation is
  // enabled. Someone onboarded, with dictation available and enabled, can only be here for lack of
  // a permission, hence 'perms'.
  const reason = !onboarded || !state.available ? 'setup' : enabled ? 'perms' : 'off'
  // The button to turn dictation on appears only if nothing else is missing. With dictation off
  // and a permission lacking, the text is still that of 'off', but the button leads to the setup.
  // When dictation isn't available, that button is disabled and the body text says the helper is
  // missing.
  return (
    <>
      <h2 className={layout.heading}>{t(`dictation.page.${reason}Title`)}</h2>
      <p>{t(state.available ? `dictation.page.${reason}Body` : 'dictation.helperMissing')}</p>
      <p className={layout.soft}>{t('dictation.page.heroBody')}</p>
      {needsPermissions(state) && state.permissions && <PermissionRows state={state} readOnly />}
      {reason === 'off' && !lacksPermission(state) ? (
        <Button data-testid="dictation-page-turn-on" onClick={() => enableDictation(true)}>
          {t('dictation.page.turnOn')}
        </Button>
      ) : (
        <Button data-testid="dictation-page-setup" disabled={!state.available} onClick={onSetup}>
          {t('dictation.page.setupButton')}
        </Button>
      )}
    </>
  )
}

function HowTo({ state }: { state: DictationStatus }) {
  const t = useTranslate()
  const labelOf = useBindingLabel(state)
  // Empty or 'Toggle', it is appended to text keys, giving step2 or step2Toggle; step1 reads the
  // same for both styles.
  const variant = holdVariant(state)
  // Set by the practice box and handed back to it, so it lasts only as long as this card is shown.
  const [worked, setWorked] = useState(false)
  return (
    <>
      <h2 className={layout.heading}>{t('dictation.page.heroTitle')}</h2>
      <p className={layout.soft}>{t('dictation.page.heroBody')}</p>
      <ol data-testid="dictation-steps">
        {(['step1', `step2${variant}`, `step3${variant}`] as const).map(step => (
          <li key={step}>
            <TextWithKeyCaps text={t(`dictation.page.${step}`)} label={labelOf('hold')} />
          </li>
        ))}
      </ol>
      <div className={styles.actions}>
        {(['handsFree', 'quickNote', 'cancel'] as const).map(action => (
          <div key={action}>
            <p>{t(`dictation.keys.${action}`)}</p>
            <KeyCaps label={labelOf(action)} />
            <p className={layout.small}>{t(`dictation.page.${action}Desc`)}</p>
          </div>
        ))}
      </div>
      <p className={layout.small}>{t('dictation.page.pillHint')}</p>
      <h3 className={layout.strong}>{t('dictation.page.tryTitle')}</h3>
      <PracticeBox
        placeholder={t(`dictation.page.tryPlaceholder${variant}`, {
          key: labelOf('hold') ?? t('dictation.keys.none'),
        })}
        worked={worked}
        onText={setWorked}
      />
      <SwitchRow
        title={t('dictation.enabled')}
        description={t('dictation.enabledDesc')}
        value={state.settings.enabled}
        onChange={enableDictation}
      />
    </>
  )
}
