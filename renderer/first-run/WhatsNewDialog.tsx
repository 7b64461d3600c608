/*
 * Shows the changelog entry for the running version after an update, until the user closes it. Two
 * stored values steer this: one tells whether this profile has been started before, the other
 * which version's news it has seen. The effect compares them with the running version and sets
 * `entry`, which opens the dialog.
 */
import { Sparkles } from 'lucide-react'
import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { readStored, writeStored } from '../kit/page-storage.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import {
  type ChangelogEntry,
  changelogTextFor,
  newestChangelogEntry,
  shouldShowWhatsNew,
} from './changelog.ts'
import styles from './first-run.module.css'

const LAST_SEEN = 'tavrine.whatsnew.lastSeenVersion'
const HAS_STARTED = 'tavrine.whatsnew.knownVersionSeen'

/** The news of an update, once; a new profile has nothing to catch up on. */
export function WhatsNewDialog() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const version = bridge()?.appVersion ?? ''
  const [entry, setEntry] = useState<ChangelogEntry>()
  useEffect(() => {
    if (!version || bridge()?.isEphemeralProfile) return
    // On a profile's first start the running version counts as seen, so nothing is shown until a
    // later one.
    if (readStored(HAS_STARTED) === null) writeStored(LAST_SEEN, version)
    else if (shouldShowWhatsNew(version, readStored(LAST_SEEN))) setEntry(newestChangelogEntry(version))
    // Must follow the check above, which would otherwise take a new profile for an old one.
    writeStored(HAS_STARTED, '1')
  }, [version])
  if (!entry) return null

  const text = changelogTextFor(entry, lang)
  // The version counts as seen only on closing, so quitting with the dialog open brings it back at
  // the next start.
  const close = () => {
    writeStored(LAST_SEEN, version)
    setEntry(undefined)
  }
  // A lead is shown only beneath a headline, and a list without items loses its heading too.
  return (
    <ModalDialog
      open
      title={
        <span className={layout.fields}>
          <Sparkles size={18} aria-hidden />
          {t('whatsNew.title')}
        </span>
      }
      description={`${t('whatsNew.subtitle')} ${version}`}
      onClose={close}
      contentClassName={styles.body}
    >
      {text.headline && <h3 className={layout.title}>{text.headline}</h3>}
      {text.headline && text.lead && <p>{text.lead}</p>}
      {(['added', 'improved'] as const).map(
        list =>
          text[list].length > 0 && (
            <section key={list}>
              <h4 className={`${layout.small} ${styles.label}`}>{t(`whatsNew.${list}`)}</h4>
              <ul>
                {text[list].map(item => (
                  <li key={item}>{item}</li>
                ))}
              </ul>
            </section>
          ),
      )}
      <Button className={styles.end} onClick={close}>
        {t('whatsNew.gotIt')}
      </Button>
    </ModalDialog>
  )
}
