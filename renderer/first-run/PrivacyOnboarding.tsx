/*
 * Shows a notice in up to two steps until it has been closed once: first privacy, then the user's
 * languages. The outer component decides whether it is due and records the closing in page
 * storage; the inner one holds the step and the picked languages, and writes those to the
 * settings. Profiles marked as ephemeral never see it.
 */
import { Languages, ShieldCheck } from 'lucide-react'
import { useEffect, useState } from 'react'
import { usesLocalServices } from '../bridge/local-services.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { LanguageMultiPicker } from '../kit/languages/LanguageMultiPicker.tsx'
import layout from '../kit/layout.module.css'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { readStored, writeStored } from '../kit/page-storage.ts'
import { useTranslate } from '../texts/language.tsx'
import { DataReceiversText } from './DataReceiversText.tsx'
import styles from './first-run.module.css'

/**
 * Only the presence of a value under this key counts, not the date in it. Under another key,
 * everyone would get the notice again.
 */
const ACKNOWLEDGED = 'tavrine.privacy.ack.v1'

/** Once for a profile: how data is handled, then which languages the user speaks, where more than English is heard. */
export function PrivacyOnboarding() {
  // Passed as a function so that storage is read on mount and not at each render.
  const [isDue, setDue] = useState(() => !bridge()?.isEphemeralProfile && !readStored(ACKNOWLEDGED))
  // Each way out ends here, so skipping the languages or closing the dialog at the first step also
  // counts as acknowledged.
  const close = () => {
    writeStored(ACKNOWLEDGED, new Date().toISOString())
    setDue(false)
  }
  return isDue ? <Notice onClose={close} /> : null
}

function Notice({ onClose }: { onClose: () => void }) {
  const t = useTranslate()
  const [step, setStep] = useState<'privacy' | 'onboardLang'>('privacy')
  const [codes, setCodes] = useState<string[]>([])
  // Starts the picker with the languages already stored; on failure, or if the value is no list,
  // it stays empty.
  useEffect(() => {
    void resultOf(bridge()?.settings.getAll()).then(result => {
      if (result.success && Array.isArray(result.data.primaryLanguages))
        setCodes(result.data.primaryLanguages)
    })
  }, [])
  // The dialog closes without waiting for the write, and a failed one is not reported.
  const save = () => {
    void resultOf(bridge()?.settings.set('primaryLanguages', codes))
    onClose()
  }
  // With local services, languages matter only if a speech service was given at start. Otherwise
  // this is false and the first step's button closes the notice.
  const hearsLanguages = !usesLocalServices() || Boolean(bridge()?.dataReceivers.startSpeech)
  const Icon = step === 'privacy' ? ShieldCheck : Languages
  return (
    <ModalDialog
      open
      title={
        <span className={layout.fields}>
          <Icon size={18} aria-hidden />
          {t(`${step}.title`)}
        </span>
      }
      description={t(`${step}.subtitle`)}
      closeOnBackdrop={false}
      backdropClassName={styles.notice}
      contentClassName={styles.body}
      onClose={onClose}
    >
      {step === 'privacy' ? (
        <>
          <p>{t('privacy.intro')}</p>
          <ul>
            {([1, 2, 3, 4] as const).map(n => (
              <li key={n}>
                {n === 1 ? <DataReceiversText text="privacy.bullet1" /> : t(`privacy.bullet${n}`)}
              </li>
            ))}
          </ul>
          <Button size="lg" autoFocus onClick={hearsLanguages ? () => setStep('onboardLang') : onClose}>
            {t('privacy.gotIt')}
          </Button>
        </>
      ) : (
        <>
          <p>{t('onboardLang.body')}</p>
          <LanguageMultiPicker value={codes} onChange={setCodes} maxListHeight="11rem" />
          <p>{t(codes.length ? 'onboardLang.bias' : 'onboardLang.auto')}</p>
          <div className={styles.pair}>
            <Button size="lg" variant="subtle" onClick={onClose}>
              {t('onboardLang.skip')}
            </Button>
            <Button size="lg" autoFocus onClick={save}>
              {t('onboardLang.save')}
            </Button>
          </div>
        </>
      )}
    </ModalDialog>
  )
}
