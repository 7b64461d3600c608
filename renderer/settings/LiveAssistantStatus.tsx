import { ExternalLink } from 'lucide-react'
import { usesLocalServices } from '../bridge/local-services.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { useBridgeQuery } from '../bridge/query.ts'
import { Button } from '../kit/Button.tsx'
import { Section, SettingsBlock } from '../kit/Section.tsx'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import styles from './SettingsPage.module.css'

const stateTexts = {
  checking: 'live.checking',
  on: 'live.on',
  off: 'live.off',
  paused: 'live.paused',
} as const

/** Whether the user's own AI assistant may follow meetings. It is set up on the web. */
export function LiveAssistantStatus() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const status = useBridgeQuery(['live', 'status'], ({ live }) => live.status())
  const state = status.isError ? 'paused' : (status.data?.state ?? 'checking')
  // an assistant gets no access from the local services, but whoever turned this on may turn it off
  const isLocal = usesLocalServices()
  if (state === 'signed-out' || (isLocal && !status.data?.enabled)) return null

  const openOnWeb = (path: string) => window.open(`${bridge()?.webBase}${path}`)
  return (
    <Section title={t('live.title')}>
      <SettingsBlock title={t(stateTexts[state])} description={t('live.desc')}>
        <div className={styles.fields}>
          {!isLocal && (
            <Button variant="secondary" onClick={() => openOnWeb(lang === 'ja' ? '/ja/live' : '/live')}>
              <ExternalLink size={16} aria-hidden />
              {t('live.guide')}
            </Button>
          )}
          <Button variant="secondary" onClick={() => openOnWeb('/app/settings')}>
            <ExternalLink size={16} aria-hidden />
            {t('live.openSettings')}
          </Button>
        </div>
      </SettingsBlock>
    </Section>
  )
}
