/*
 * Shows one row for each of two service keys, speech and model, and saves or removes a key through
 * the bridge. A row first asks whether its slot holds a key; the answer decides between a remove
 * button and an entry form. Both paths end in `store`, which reports the result to the page's
 * badge and then asks again, so the row changes shape by the fresh answer and not by a guess.
 */
import { useState } from 'react'
import type { SecretSlot } from '../../common/settings.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import { DataReceiversText } from '../first-run/DataReceiversText.tsx'
import { Button } from '../kit/Button.tsx'
import { Form } from '../kit/Form.tsx'
import { Section, SettingsBlock, SettingsRow } from '../kit/Section.tsx'
import { TextField } from '../kit/TextField.tsx'
import { useTranslate } from '../texts/language.tsx'
import type { ShowOutcome } from './badge.tsx'
import styles from './SettingsPage.module.css'

/** The user's own keys for the two outside services. A stored one can be replaced or removed, never read. */
export function ServiceKeysSection({ showOutcome }: { showOutcome: ShowOutcome }) {
  const t = useTranslate()
  return (
    <Section title={t('settings.serviceKeys')}>
      <SettingsBlock description={<DataReceiversText text="settings.serviceKeysDesc" />} />
      <ServiceKey slot="sttApiKey" title={t('settings.speechKey')} showOutcome={showOutcome} />
      <ServiceKey slot="llmApiKey" title={t('settings.modelKey')} showOutcome={showOutcome} />
    </Section>
  )
}

interface ServiceKeyProps {
  slot: SecretSlot
  title: string
  showOutcome: ShowOutcome
}

/**
 * The key itself never comes back to this component: `stored` says just whether one is there.
 * While a key is stored no field is shown, so replacing it takes a removal first.
 */
function ServiceKey({ slot, title, showOutcome }: ServiceKeyProps) {
  const t = useTranslate()
  // The slot is part of the query key, which keeps the two rows' answers apart.
  const { data: stored, refetch } = useBridgeQuery(['settings', 'hasApiKey', slot], ({ settings }) =>
    settings.hasApiKey(slot),
  )
  const [typed, setTyped] = useState('')

  // The typed key is dropped once it is accepted; after a refusal it stays in the field to be
  // corrected. The refetch runs in both cases.
  const store = async (key: string) => {
    const result = await resultOf(bridge()?.settings.setApiKey(slot, key))
    showOutcome(result)
    if (result.success) setTyped('')
    await refetch()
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
  // This form also shows while the first answer is pending. Blanks around a pasted key are cut,
  // and blanks alone leave the button disabled.
  return (
    <SettingsRow title={title}>
      <Form className={styles.fields} onSubmit={() => store(typed.trim())}>
        <TextField
          type="password"
          autoComplete="off"
          placeholder={t('settings.keyPlaceholder')}
          label={title}
          value={typed}
          onChange={setTyped}
        />
        <Button type="submit" variant="secondary" disabled={!typed.trim()}>
          {t('settings.save')}
        </Button>
      </Form>
    </SettingsRow>
  )
}
