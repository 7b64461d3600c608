/*
 * Lets the user write or dictate free text about a contact, sends it to be turned into records,
 * and lists what was recorded, with an undo. The text shown is the draft, or the stored notes
 * while there is no draft. Update and undo both end in finish, which reloads the vault before it
 * drops the draft. The update button needs a text that differs from the notes and an idle
 * recorder.
 */
import { useState } from 'react'
import type { VaultEntity } from '../../../common/identity/vault-store.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import { textareaClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { recordedTexts } from '../../memory/display/recorded-texts.ts'
import { BriefListSection, MemorySection, MutedNote } from '../../memory/display/Sections.tsx'
import { useKeptState } from '../../store/kept-state.ts'
import { reloadVault } from '../../store/vault.ts'
import { useTranslate } from '../../texts/language.tsx'
import { VoiceButton } from '../../voice-note/VoiceButton.tsx'
import { useVoiceDictation } from '../../voice-note/voice-dictation.ts'
import styles from './PersonPage.module.css'

/** The entity's free text, from which the language model makes facts. Shown where the memory has no record. */
export function PersonContextBox({ entity: { id, name, notes } }: { entity: VaultEntity }) {
  const t = useTranslate()
  // The key carries the id, so contacts don't share a draft. Null means no draft, while '' is a
  // draft that was emptied.
  const [draft, setDraft] = useKeptState<string | null>(`context of ${id}`, null)
  // Null hides the result panel; an empty list shows it with a line saying that there were no
  // changes.
  const [changes, setChanges] = useState<string[] | null>(null)
  const [failed, setFailed] = useState(false)
  const [busy, run] = useBusy()
  const text = draft ?? notes
  // Speech goes on a new line after the text: 'Likes tea' and 'plays chess' become two lines. With
  // no text before it, the outer trim removes the leading line break. The failure 'empty' shows no
  // error.
  const voice = useVoiceDictation(
    spoken => setDraft(`${text.trim()}\n${spoken.trim()}`.trim()),
    failure => setFailed(failure !== 'empty'),
  )

  // The order matters: with the draft dropped before the reload, the box could show the old notes
  // for a moment. On failure the draft and the listed changes stay as they were.
  const finish = async (succeeded: boolean, changes: string[] | null) => {
    setFailed(!succeeded)
    if (!succeeded) return
    await reloadVault()
    setDraft(null)
    setChanges(changes)
  }
  const update = async () => {
    const result = await resultOf(bridge()?.vault.smartNote(id, text))
    await finish(result.success, result.success ? recordedTexts(result.data.savedOps, t) : null)
  }
  // Passes null for the changes, so a successful undo also closes the result panel.
  const undo = async () => finish((await resultOf(bridge()?.vault.undoLast())).success, null)

  return (
    <MemorySection
      title={
        <>
          <span className={styles.eyebrow}>{t('person.humanControlled')}</span>
          {t('person.updatePerson', { name })}
        </>
      }
      help={t('person.contextHelp')}
    >
      <textarea
        className={textareaClass}
        aria-label={t('person.profileSummary')}
        placeholder={t('person.contextPlaceholder', { name })}
        readOnly={busy}
        value={text}
        onChange={event => {
          setDraft(event.target.value)
          setFailed(false)
        }}
      />
      {failed && <Message kind="error">{t('chat.somethingWrong')}</Message>}
      <div className={layout.buttons}>
        <MutedNote className={layout.grow}>{t('person.contextReviewHelp')}</MutedNote>
        <VoiceButton label={t('person.voiceContext')} {...voice} />
        <Button
          size="sm"
          disabled={busy || voice.state !== 'idle' || text === notes}
          onClick={() => run(update())}
        >
          {busy && <Spinner />}
          {t('person.updateFromContext')}
        </Button>
      </div>
      {changes && (
        <div role="status" className={styles.changes}>
          <BriefListSection
            title={t('person.reviewChanges')}
            items={changes.length > 0 ? changes : [t('person.noStructuredChanges')]}
          />
          <Button variant="secondary" size="sm" disabled={busy} onClick={() => run(undo())}>
            {t('person.undoUpdate')}
          </Button>
        </div>
      )}
    </MemorySection>
  )
}
