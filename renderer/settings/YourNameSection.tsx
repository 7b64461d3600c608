/*
 * Edits the user's name in the vault's profile. The field starts from the stored name and saves on
 * submit as well as on leaving the field; a ref remembers the name last stored or sent, so the two
 * triggers don't write it twice. A refused save puts the old name back and shows the reason.
 */
import { useEffect, useRef, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Form } from '../kit/Form.tsx'
import { Message } from '../kit/Message.tsx'
import { usePassing } from '../kit/passing.ts'
import { Section, SettingsBlock } from '../kit/Section.tsx'
import { TextField } from '../kit/TextField.tsx'
import { setVault, useVault } from '../store/vault.ts'
import { useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'
import styles from './SettingsPage.module.css'

const SAVED_MS = 1500

export function YourNameSection() {
  const t = useTranslate()
  const { data: vault } = useVault()
  const storedName = vault?.profile?.name ?? ''
  const [name, setName] = useState('')
  // Set to true by a successful save; meanwhile the button reads as saved.
  const [saved, setSaved] = usePassing<true>(SAVED_MS)
  const [error, setError] = useState('')
  /** As it is stored, or on its way there. */
  const stored = useRef('')

  // Runs again when the vault's name changes, be it by this save or from elsewhere, and then
  // overwrites what is in the field.
  useEffect(() => {
    stored.current = storedName
    setName(storedName)
  }, [storedName])
  // Must stay below the hooks, since React needs them called in the same order in each render.
  if (!vault) return null

  const save = async () => {
    const next = name.trim()
    // pressing the button also takes the focus from the field
    if (next === stored.current) return
    const before = stored.current
    // Set before the wait, not after it. With "Ann" stored and "Anna " typed, the blur sends
    // "Anna" and the submit that follows finds the same name here and returns.
    stored.current = next
    setError('')
    // The edit carries a whole profile, so the other fields are copied along with the new name.
    const profile = { ...vault.profile, name: next }
    const result = await resultOf(bridge()?.vault.applyEdit([{ op: 'setProfile', profile }]))
    if (result.success) {
      if (result.data) setVault(result.data)
      return setSaved(true)
    }
    // Without this step a second try with the same name would count as already stored and do
    // nothing.
    stored.current = before
    setName(before)
    setError(failureReason(result) || t('settings.notSaved'))
  }
  return (
    <Section title={t('settings.yourName')}>
      <SettingsBlock>
        <Form className={styles.fields} onSubmit={save}>
          <TextField
            autoComplete="name"
            placeholder={t('settings.yourNamePlaceholder')}
            label={t('settings.yourName')}
            value={name}
            onChange={setName}
            onBlur={save}
          />
          <Button type="submit" variant="secondary">
            {t(saved ? 'settings.saved' : 'settings.save')}
          </Button>
        </Form>
        {error && <Message kind="error">{error}</Message>}
        <p className={styles.hint}>{t('settings.yourNameDesc')}</p>
      </SettingsBlock>
    </Section>
  )
}
