import { useEffect, useState } from 'react'
import type { SecretSlot } from '../../common/settings.ts'
import { answerOf } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import { inputClass } from '../kit/fields.ts'
import { useTranslate } from '../texts/language.tsx'
import type { TellOutcome } from './badge.tsx'
import { Section, SettingsBlock, SettingsRow } from './Section.tsx'
import styles from './SettingsPage.module.css'

/** The user's own keys for the two outside services. A stored one can be replaced or removed, never read. */
export function ServiceKeysSection({ tellOutcome }: { tellOutcome: TellOutcome }) {
  const t = useTranslate()
  return (
    <Section title={t('settings.serviceKeys')}>
      <SettingsBlock description={t('settings.serviceKeysDesc')} />
      <ServiceKey slot="sttApiKey" title={t('settings.speechKey')} tellOutcome={tellOutcome} />
      <ServiceKey slot="llmApiKey" title={t('settings.modelKey')} tellOutcome={tellOutcome} />
    </Section>
  )
}

interface ServiceKeyProps {
  slot: SecretSlot
  title: string
  tellOutcome: TellOutcome
}

function ServiceKey({ slot, title, tellOutcome }: ServiceKeyProps) {
  const t = useTranslate()
  const [stored, setStored] = useState(false)
  const [typed, setTyped] = useState('')
  const readStored = async () => {
    const answer = await answerOf(bridge()?.settings.hasApiKey(slot))
    setStored(answer.success && answer.data === true)
  }
  useEffect(() => void readStored(), [])

  const store = async (key: string) => {
    const answer = await answerOf(bridge()?.settings.setApiKey(slot, key))
    tellOutcome(answer)
    if (answer.success) setTyped('')
    await readStored()
  }
  if (stored) {
    return (
      <SettingsRow title={title} description={t('settings.keyStored')}>
        <Button type="button" variant="dangerSoft" className={styles.destroys} onClick={() => store('')}>
          {t('settings.removeKey')}
        </Button>
      </SettingsRow>
    )
  }
  return (
    <SettingsRow title={title}>
      <form
        className={styles.fields}
        onSubmit={event => {
          event.preventDefault()
          void store(typed.trim())
        }}
      >
        <input
          type="password"
          autoComplete="off"
          className={inputClass}
          placeholder={t('settings.keyPlaceholder')}
          aria-label={title}
          value={typed}
          onChange={event => setTyped(event.target.value)}
        />
        <Button type="submit" variant="secondary" disabled={!typed.trim()}>
          {t('settings.save')}
        </Button>
      </form>
    </SettingsRow>
  )
}
