/*
 * Shows the dictation dictionary, where entries can be starred, removed or added by hand. Each of
 * these gives `save` a function from the current lexicon to the next, so a change builds on the
 * lexicon passed in and not on the one this render saw. The switch for automatic learning goes
 * through `updateSettings` instead, and is left out on win32.
 */
import { Star, Trash2 } from 'lucide-react'
import {
  type Lexicon,
  MAX_TERM_CHARS,
  mergeLexiconEntry,
  removeLexiconEntry,
} from '../../../common/dictation/lexicon.ts'
import type { DictationStatus } from '../../../common/dictation/status.ts'
import { Button } from '../../kit/Button.tsx'
import { Tag } from '../../kit/Chip.tsx'
import { inputClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { Section, SettingsBlock } from '../../kit/Section.tsx'
import { SwitchRow } from '../../kit/SettingRows.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { updateSettings, useLexicon } from '../dictation-state.ts'
import styles from './sections.module.css'

/**
 * Returns a new lexicon and a new object for the matching entry; the other entries stay the same
 * objects. An unknown id changes nothing.
 */
const toggleStar = (lexicon: Lexicon, id: string): Lexicon => ({
  ...lexicon,
  entries: lexicon.entries.map(entry => (entry.id === id ? { ...entry, starred: !entry.starred } : entry)),
})

export function DictationDictionarySection({ state }: { state: DictationStatus }) {
  const t = useTranslate()
  const { lexicon, save } = useLexicon()
  // React runs this as the form's action and then empties the uncontrolled inputs, even if nothing
  // was saved.
  const add = (form: FormData) => {
    // Blank pieces drop out: "a, ,b " gives ['a', 'b'], and an empty field gives [].
    const pieces = (name: string, separator: RegExp) =>
      String(form.get(name))
        .split(separator)
        .map(piece => piece.trim())
        .filter(Boolean)
    // `required` lets a word of spaces through; trimmed, it becomes '' and is stopped below.
    const to = String(form.get('word')).trim()
    // Readings may also be parted by the Japanese and the full-width comma, but heard-as forms
    // only by the plain one: "a、b" is two readings, yet one heard-as form.
    const entry = {
      id: crypto.randomUUID(),
      to,
      from: pieces('heardAs', /,/),
      reading: pieces('reading', /[,、，]/),
    }
    if (to)
      save(current =>
        mergeLexiconEntry(current, { ...entry, source: 'manual', starred: false, createdAt: Date.now() }),
      )
  }
  // The grey text leaves out whichever half is empty: `from` ['a', 'b'] with `reading` ['c'] shows
  // "a, b · c", and without a reading just "a, b".
  return (
    <Section title={t('dictation.dictionary.title')}>
      <SettingsBlock description={t('dictation.dictionary.desc')}>
        <p className={layout.small}>{t('dictation.dictionary.heardAsHelp')}</p>
        <p className={layout.small}>{t('dictation.dictionary.readingHelp')}</p>
      </SettingsBlock>
      {lexicon.entries.length === 0 ? (
        <p className={styles.muted}>{t('dictation.dictionary.empty')}</p>
      ) : (
        <VirtualList
          items={lexicon.entries}
          itemKey={entry => entry.id}
          height={() => 36}
          rowClassName={styles.line}
          label={t('dictation.dictionary.title')}
        >
          {({ id, to, from, reading, source, starred }) => (
            <>
              <IconButton
                icon={Star}
                label={t('dictation.dictionary.star')}
                aria-pressed={starred}
                className={styles.star}
                onClick={() => save(current => toggleStar(current, id))}
              />
              <strong>{to}</strong>
              <span className={styles.rest}>
                {[from.join(', '), reading?.join('、')].filter(Boolean).join(' · ')}
              </span>
              {source === 'user_edits' && <Tag>{t('dictation.dictionary.learned')}</Tag>}
              <IconButton
                icon={Trash2}
                label={t('dictation.dictionary.remove')}
                onClick={() => save(current => removeLexiconEntry(current, id))}
              />
            </>
          )}
        </VirtualList>
      )}
      <form className={styles.form} action={add}>
        {(['word', 'heardAs', 'reading'] as const).map(name => (
          <label key={name}>
            {t(`dictation.dictionary.${name}`)}
            <input
              name={name}
              className={inputClass}
              autoComplete="off"
              maxLength={name === 'word' ? MAX_TERM_CHARS : undefined}
              required={name === 'word'}
            />
          </label>
        ))}
        <Button variant="secondary">{t('dictation.dictionary.add')}</Button>
      </form>
      {state.platform !== 'win32' && (
        <SwitchRow
          title={t('dictation.dictionary.autoLearn')}
          description={t('dictation.dictionary.autoLearnDesc')}
          value={state.settings.autoLearn}
          onChange={autoLearn => updateSettings({ autoLearn })}
        />
      )}
    </Section>
  )
}
