/*
 * Tells the user on the notes page how to dictate a note by key, or how to set that up. Both the
 * text and the target of the button depend on whether a key is bound, and the text also on whether
 * dictation is enabled.
 */
import { useDictationState } from '../dictation/dictation-state.ts'
import { TextWithKeyCaps } from '../dictation/keys/KeyCaps.tsx'
import { useBindingLabel } from '../dictation/keys/trigger-text.ts'
import { linkClass } from '../kit/fields.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './NotesView.module.css'

export function DictationHint() {
  const t = useTranslate()
  const { state } = useDictationState()
  const key = useBindingLabel(state)('quickNote')
  const openDictation = useMeetingStore(store => store.openDictation)
  // Stays below the hooks, which React needs in the same order on each render. Until the state is
  // there, nothing is shown.
  if (!state?.available) return null
  // With a key, the text explains it or says that dictation is off, and the button opens "home".
  // Without one, the button leads to "keys" to set it.
  return (
    <aside className={styles.hint}>
      <h2>{t('dictation.page.notesHint')}</h2>
      <p>
        {key ? (
          <TextWithKeyCaps
            text={t(`dictation.page.${state.settings.enabled ? 'notesHintBody' : 'notesHintOff'}`)}
            label={key}
          />
        ) : (
          t('dictation.page.notesHintNoKey')
        )}
      </p>
      <button type="button" className={linkClass} onClick={() => openDictation(key ? 'home' : 'keys')}>
        {t(key ? 'dictation.page.notesHintOpen' : 'dictation.page.setKey')}
      </button>
    </aside>
  )
}
