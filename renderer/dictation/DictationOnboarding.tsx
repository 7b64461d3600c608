/*
 * Leads through setting up dictation in a dialog, one step at a time. The list of steps is worked
 * out from the live status on each render, while only an index into it is kept. Moving to the
 * practice turns dictation on, and leaving before that point turns it off again unless the
 * settings already have it enabled. Heading, body and button texts are looked up by the name of
 * the step.
 */
import { useEffect, useState } from 'react'
import type { DictationStatus } from '../../common/dictation/status.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './DictationOnboarding.module.css'
import { enableDictation } from './dictation-state.ts'
import { BindingRow } from './keys/BindingRow.tsx'
import { TextWithKeyCaps } from './keys/KeyCaps.tsx'
import { holdVariant, useBindingLabel } from './keys/trigger-text.ts'
import { PracticeBox } from './PracticeBox.tsx'
import { needsPermissions, PermissionRows } from './sections/PermissionRows.tsx'

const STEPS = ['intro', 'perms', 'key', 'practice', 'done'] as const

export function DictationOnboarding({ state, onClose }: { state: DictationStatus; onClose: () => void }) {
  const t = useTranslate()
  // Once the permissions are granted 'perms' leaves the list while the index stays: at index 1 the
  // dialog then moves from 'perms' to 'key' by itself.
  const steps = STEPS.filter(each => each !== 'perms' || needsPermissions(state))
  const [index, setIndex] = useState(0)
  // Set once and never reset, so emptying the box again doesn't take the confirmation away. It
  // doesn't hold back the button to the next step.
  const [worked, setWorked] = useState(false)
  // The list can get shorter under a fixed index; an index past its end counts as the last step.
  const step = steps[index] ?? 'done'
  const holdKey = useBindingLabel(state)('hold')

  // Asked once, when the dialog mounts. `void` keeps the promise from being returned to React as a
  // cleanup function.
  useEffect(() => void resultOf(bridge()?.dictation.requestPermission('start')), [])
  const goTo = (next: number) => {
    if (steps[next] === 'practice') enableDictation(true)
    setIndex(next)
  }
  // With 'perms' in the list the practice is at index 3, so closing at 0 to 2 switches off and
  // closing at 3 or 4 leaves dictation on. Without it the limit is index 2.
  const close = () => {
    // lets the helper go again
    if (!state.settings.enabled && index < steps.indexOf('practice')) enableDictation(false)
    onClose()
  }
  // the practice needs the key, so dictation is on from there
  const next = { intro: 'start', perms: 'next', key: 'finish', practice: 'next' } as const
  // The permissions text is the same for every key; the other bodies have a variant that depends
  // on how the hold key is set.
  const body =
    step === 'perms'
      ? t('dictation.onboarding.permsBody')
      : t(`dictation.onboarding.${step}Body${holdVariant(state)}`)

  return (
    <ModalDialog
      open
      title={t('dictation.onboarding.title')}
      description={t('dictation.onboarding.step', { n: index + 1, total: steps.length })}
      closeLabel={t('dictation.onboarding.skip')}
      onClose={close}
    >
      <h3 className={layout.heading}>{t(`dictation.onboarding.${step}Title`)}</h3>
      <p>
        <TextWithKeyCaps text={body} label={holdKey} />
      </p>
      {step === 'intro' && <p className={layout.soft}>{t('dictation.onboarding.privacy')}</p>}
      {step === 'perms' && (
        <>
          <PermissionRows state={state} />
          <p className={layout.soft}>{t('dictation.permissions.restartHint')}</p>
        </>
      )}
      {step === 'key' && (
        <>
          <p className={layout.soft}>{t('dictation.onboarding.keyPick')}</p>
          <BindingRow action="hold" state={state} />
        </>
      )}
      {step === 'practice' && (
        <>
          <blockquote className={styles.sample}>
            <p lang="en">{t('dictation.onboarding.sampleEn')}</p>
            <p lang="ja">{t('dictation.onboarding.sampleJa')}</p>
          </blockquote>
          <PracticeBox
            autoFocus
            placeholder={t('dictation.onboarding.practicePlaceholder')}
            worked={worked}
            onText={hasText => hasText && setWorked(true)}
          />
        </>
      )}
      {step === 'done' && (
        <>
          <p className={layout.soft}>{t('dictation.onboarding.background')}</p>
          {state.settings.launchAtLogin && <p className={layout.soft}>{t('dictation.onboarding.atLogin')}</p>}
        </>
      )}
      <footer className={layout.buttons}>
        {step !== 'intro' && step !== 'done' && (
          <Button variant="ghost" onClick={() => goTo(index - 1)}>
            {t('dictation.onboarding.back')}
          </Button>
        )}
        <Button onClick={step === 'done' ? close : () => goTo(index + 1)}>
          {t(step === 'done' ? 'dictation.pill.done' : `dictation.onboarding.${next[step]}`)}
        </Button>
      </footer>
    </ModalDialog>
  )
}
