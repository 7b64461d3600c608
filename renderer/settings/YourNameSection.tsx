import { useEffect, useRef, useState } from 'react'
import type { IpcResult } from '../../bridge/contract.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf, resultOrNull } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { inputClass } from '../kit/fields.ts'
import { Message } from '../kit/Message.tsx'
import { useTranslate } from '../texts/language.tsx'
import { Section, SettingsBlock } from './Section.tsx'
import styles from './SettingsPage.module.css'

const SAVED_MS = 1500

/** How the user describes themselves; other fields belong to the contacts page and are kept. */
type Profile = { name?: string }

const profileOf = (result: IpcResult<unknown> | null): Profile =>
  (result?.success && (result.data as { profile?: Profile } | undefined)?.profile) || {}

export function YourNameSection() {
  const t = useTranslate()
  const [offered, setOffered] = useState(false)
  const [name, setName] = useState('')
  const [saved, setSaved] = useState(false)
  const [error, setError] = useState('')
  /** As it is stored, or on its way there. */
  const stored = useRef('')

  useEffect(() => {
    void resultOrNull(bridge()?.vault.get()).then(result => {
      stored.current = profileOf(result).name ?? ''
      setName(stored.current)
      setOffered(result !== null)
    })
  }, [])
  useEffect(() => {
    if (!saved) return
    const timer = setTimeout(() => setSaved(false), SAVED_MS)
    return () => clearTimeout(timer)
  }, [saved])
  if (!offered) return null

  const save = async () => {
    const next = name.trim()
    // pressing the button also takes the focus from the field
    if (next === stored.current) return
    const before = stored.current
    stored.current = next
    setError('')
    const profile = { ...profileOf(await resultOf(bridge()?.vault.get())), name: next }
    const result = await resultOf(bridge()?.vault.applyEdit([{ op: 'setProfile', profile }]))
    if (result.success) return setSaved(true)
    stored.current = before
    setName(before)
    setError(result.error || t('settings.notSaved'))
  }
  return (
    <Section title={t('settings.yourName')}>
      <SettingsBlock>
        <form
          className={styles.fields}
          onSubmit={event => {
            event.preventDefault()
            void save()
          }}
        >
          <input
            className={inputClass}
            autoComplete="name"
            placeholder={t('settings.yourNamePlaceholder')}
            aria-label={t('settings.yourName')}
            value={name}
            onChange={event => setName(event.target.value)}
            onBlur={save}
          />
          <Button type="submit" variant="secondary">
            {t(saved ? 'settings.saved' : 'settings.save')}
          </Button>
        </form>
        {error && <Message kind="error">{error}</Message>}
        <p className={styles.hint}>{t('settings.yourNameDesc')}</p>
      </SettingsBlock>
    </Section>
  )
}
