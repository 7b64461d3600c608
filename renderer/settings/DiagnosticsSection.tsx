import { answerOf } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import { useTranslate } from '../texts/language.tsx'
import { Section, SettingsRow } from './Section.tsx'

interface DiagnosticsSectionProps {
  tell: (text: string) => void
  tellFailure: (text: string) => void
}

export function DiagnosticsSection({ tell, tellFailure }: DiagnosticsSectionProps) {
  const t = useTranslate()
  const exportLog = async () => {
    const answer = await answerOf(bridge()?.debug.exportLog())
    if (!answer.success) tellFailure(t('settings.exportFailed'))
    else if (answer.data) tell(t('settings.debugExported'))
  }
  return (
    <Section title={t('settings.diagnostics')}>
      <SettingsRow title={t('settings.debugLog')} description={t('settings.debugDesc')}>
        <Button type="button" variant="secondary" onClick={exportLog}>
          {t('settings.export')}
        </Button>
      </SettingsRow>
    </Section>
  )
}
