import { usesLocalServices } from '../bridge/local-services.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { useTranslate } from '../texts/language.tsx'

const GIVEN_AT_START = ['startSpeech', 'startBackupSpeech', 'startModel'] as const

/** A text about the user's own keys, and after it who gets audio and text by keys that Tavrine was started with. */
export function DataReceiversText({ text }: { text: 'privacy.bullet1' | 'settings.serviceKeysDesc' }) {
  const t = useTranslate()
  const receivers = { ...bridge()?.dataReceivers }
  const given = usesLocalServices() ? GIVEN_AT_START.filter(name => receivers[name]) : []
  return (
    <>
      {t(text, receivers)}
      {given.map(name => (
        <div key={name}>{t(`privacy.${name}`, receivers)}</div>
      ))}
    </>
  )
}
