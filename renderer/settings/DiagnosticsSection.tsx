/*
 * Offers a button that exports the debug log through the bridge and reports how it went through
 * the two callbacks of the page.
 */
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Section, SettingsRow } from '../kit/Section.tsx'
import { useTranslate } from '../texts/language.tsx'

interface DiagnosticsSectionProps {
  showInfo: (text: string) => void
  showFailure: (text: string) => void
}

export function DiagnosticsSection({ showInfo, showFailure }: DiagnosticsSectionProps) {
  const t = useTranslate()
  const exportLog = async () => {
    const result = await resultOf(bridge()?.debug.exportLog())
    // There are three endings: a failure is reported, success with data is confirmed, and success
    // without data shows nothing.
    if (!result.success) showFailure(t('settings.exportFailed'))
    else if (result.data) showInfo(t('settings.debugExported'))
  }
  return (
    <Section title={t('settings.diagnostics')}>
      <SettingsRow title={t('settings.debugLog')} description={t('settings.debugDesc')}>
        <Button variant="secondary" onClick={exportLog}>
          {t('settings.export')}
        </Button>
      </SettingsRow>
    </Section>
  )
}
