/*
 * Lists the user's snippets, each a trigger with the text that belongs to it, and lets them be
 * added and removed. Both changes hand `save` a function that builds a new lexicon from the
 * current one, leaving its other parts as they are.
 */
import { Trash2 } from 'lucide-react'
import { MAX_SNIPPET_CHARS, MAX_TERM_CHARS } from '../../../common/dictation/lexicon.ts'
import { Button } from '../../kit/Button.tsx'
import { inputClass, textareaClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { Section, SettingsBlock } from '../../kit/Section.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { useLexicon } from '../dictation-state.ts'
import styles from './sections.module.css'

export function DictationSnippetsSection() {
  const t = useTranslate()
  const { lexicon, save } = useLexicon()
  // The trigger is trimmed, but the text is kept exactly as typed, so leading spaces and line
  // breaks survive.
  const add = (form: FormData) => {
    const snippet = {
      id: crypto.randomUUID(),
      trigger: String(form.get('trigger')).trim(),
      text: String(form.get('text')),
    }
    // Fields holding only spaces pass `required`, so both are tested again here. The new snippet
    // goes to the end, even if its trigger is already in use.
    if (snippet.trigger && snippet.text.trim())
      save(current => ({ ...current, snippets: [...current.snippets, snippet] }))
  }
  // Goes by id, so another snippet with the same trigger stays.
  const remove = (id: string) =>
    save(current => ({ ...current, snippets: current.snippets.filter(each => each.id !== id) }))
  return (
    <Section title={t('dictation.snippets.title')}>
      <SettingsBlock description={t('dictation.snippets.desc')} />
      <div>
        {lexicon.snippets.length === 0 && <p className={styles.muted}>{t('dictation.snippets.empty')}</p>}
        {lexicon.snippets.map(({ id, trigger, text }) => (
          <div key={id} className={styles.line}>
            <strong>{trigger}</strong>
            <span className={styles.rest}>{text}</span>
            <IconButton icon={Trash2} label={t('dictation.snippets.remove')} onClick={() => remove(id)} />
          </div>
        ))}
      </div>
      <form className={styles.form} action={add}>
        <label>
          {t('dictation.snippets.trigger')}
          <input
            name="trigger"
            className={inputClass}
            autoComplete="off"
            maxLength={MAX_TERM_CHARS}
            required
          />
        </label>
        <label className={styles.wide}>
          {t('dictation.snippets.text')}
          <textarea name="text" className={textareaClass} rows={3} maxLength={MAX_SNIPPET_CHARS} required />
        </label>
        <Button variant="secondary">{t('dictation.snippets.add')}</Button>
      </form>
    </Section>
  )
}
