/*
 * Draws one past dictation with its text, notes on how it ended, and its actions. Most actions go
 * through `report`, which awaits the request and flashes the outcome; the row itself isn't changed
 * here. Only the open menu and the shown original are local state. `NoteMark` adds the link for
 * dictations that ended up in a note.
 */
import { Copy, Ellipsis, Flag, Pause, Play, StickyNote } from 'lucide-react'
import { useState } from 'react'
import type { IpcResult } from '../../../bridge/contract.ts'
import type { DictationHistoryEntry } from '../../../common/dictation/history.ts'
import type { DictationOutcome } from '../../../common/dictation/types.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Tag } from '../../kit/Chip.tsx'
import { linkClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { Menu, MenuItem, MenuSeparator } from '../../kit/Menu.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import type { TextKey } from '../../texts/dictionary.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatTimeOfDay } from '../../texts/meeting-dates.ts'
import { withPasteKeys } from '../keys/trigger-text.ts'
import { useClipPlayer } from './clip-player.ts'
import styles from './DictationHistory.module.css'

/**
 * An outcome without an entry gets no line from here; 'notInserted' and 'savedToNotes' have their
 * own parts in the row.
 */
const OUTCOME_TEXTS: Partial<Record<DictationOutcome, TextKey>> = {
  cancelled: 'dictation.history.outcomeCancelled',
  failed: 'dictation.history.outcomeFailed',
  empty: 'dictation.history.outcomeEmpty',
}

/** What its buttons change comes back with the history's change event. */
export function HistoryRow({ row, flash }: { row: DictationHistoryEntry; flash: (message: string) => void }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const { id, text, raw, outcome } = row
  const [showsOriginal, setShowsOriginal] = useState(false)
  // Tracked only to mark the row as busy while its menu is open, as it also is while its clip
  // plays.
  const [menuOpen, setMenuOpen] = useState(false)
  const { playing, toggle } = useClipPlayer(id)
  const history = bridge()?.dictation.history
  const outcomeText = OUTCOME_TEXTS[outcome]
  // A request that succeeds but brings nothing truthy counts as failed too. Without `done` a
  // success stays silent, as for the flag and for deleting, where the list itself shows the
  // change.
  const report = async (request: Promise<IpcResult<unknown>> | undefined, done?: TextKey) => {
    const result = await resultOf(request)
    if (!result.success || !result.data) flash(t('dictation.history.failed'))
    else if (done) flash(t(done))
  }
  // Doesn't use `report`, which would take any non-empty answer for a success. Here only 'ok' and
  // 'unverified' pass, and a paste that passes flashes nothing.
  const pasteAgain = async () => {
    const result = await resultOf(history?.paste(id, 'text'))
    const typed = result.success && (result.data === 'ok' || result.data === 'unverified')
    if (!typed) flash(t('dictation.history.failed'))
  }
  const transcribeAgain = () => {
    // Shown at once, since the answer may take a while; the result then flashes in its place.
    flash(t('dictation.history.transcribing'))
    return report(history?.transcribeAgain(id), 'dictation.history.retranscribed')
  }

  // The raw words appear unasked when there is no text: with `text` empty and `raw` "um hello",
  // the row shows the original and the copy button copies 'raw'. With both, the menu offers the
  // original only if they differ by more than outer spaces. The flag works as a toggle: any
  // feedback already there is cleared, otherwise 'down' is set. `|| undefined` removes the
  // `data-busy` attribute altogether instead of writing "false", which a selector for the bare
  // attribute would still match.
  return (
    <article className={styles.row} data-busy={menuOpen || playing || undefined}>
      <time>{formatTimeOfDay(new Date(row.createdAt), lang)}</time>
      <div className={styles.body}>
        {text && <p dir="auto">{text}</p>}
        {outcomeText && <p className={styles.aside}>{t(outcomeText)}</p>}
        {(showsOriginal || !text) && raw && (
          <p className={styles.aside}>{`${t('dictation.page.original')}: ${raw}`}</p>
        )}
        {outcome === 'notInserted' && (
          <p className={styles.aside}>{withPasteKeys(t('dictation.page.notInsertedWhy'))}</p>
        )}
        {(outcome === 'savedToNotes' || (row.mode === 'note' && row.noteId)) && <NoteMark row={row} />}
      </div>
      <div className={styles.buttons}>
        {row.hasAudio && (
          <IconButton
            icon={playing ? Pause : Play}
            label={t(playing ? 'dictation.history.pause' : 'dictation.history.play')}
            onClick={toggle}
          />
        )}
        {(text || raw) && (
          <IconButton
            icon={Copy}
            label={t('dictation.history.copy')}
            onClick={() => report(history?.copy(id, text ? 'text' : 'raw'), 'dictation.history.copied')}
          />
        )}
        <IconButton
          icon={Flag}
          label={t('dictation.page.flag')}
          aria-pressed={row.feedback === 'down'}
          onClick={() => report(history?.feedback(id, row.feedback ? null : 'down'))}
        />
        <Menu
          align="end"
          onOpenChange={setMenuOpen}
          trigger={<IconButton icon={Ellipsis} label={t('dictation.page.more')} />}
        >
          {text && (
            <MenuItem onSelect={() => report(history?.saveAsNote(id), 'dictation.history.savedNote')}>
              {t('dictation.history.saveNote')}
            </MenuItem>
          )}
          {text && raw && text.trim() !== raw.trim() && (
            <MenuItem onSelect={() => setShowsOriginal(!showsOriginal)}>
              {t(showsOriginal ? 'dictation.page.hideOriginal' : 'dictation.page.showOriginal')}
            </MenuItem>
          )}
          {text && <MenuItem onSelect={pasteAgain}>{t('dictation.history.pasteAgain')}</MenuItem>}
          {row.hasAudio && (
            <MenuItem onSelect={transcribeAgain}>{t('dictation.history.transcribeAgain')}</MenuItem>
          )}
          {(text || row.hasAudio) && <MenuSeparator />}
          <MenuItem danger onSelect={() => report(history?.delete(id))}>
            {t('dictation.history.delete')}
          </MenuItem>
        </Menu>
      </div>
    </article>
  )
}

/**
 * Serves two cases: words dictated as a note, and words saved to one because of how the dictation
 * ended. The reason is added only in the second case, and only for a failure outside the two
 * listed: mode 'note', a null failure or 'interrupted' each leave it out. Without a `noteId` the
 * link leads to the list of notes.
 */
function NoteMark({ row: { mode, noteId, failure } }: { row: DictationHistoryEntry }) {
  const t = useTranslate()
  // Read without subscribing, as only the store's actions are needed and no change of its state
  // has to redraw the mark.
  const { openNote, setCurrentView } = useMeetingStore.getState()
  // what was transcribed later, after a crash or a time offline, never reached the clipboard
  const wasCopied = mode !== 'note' && failure !== null && !['interrupted', 'clipboardBusy'].includes(failure)
  return (
    <p className={styles.aside}>
      <Tag icon={StickyNote}>
        {t(mode === 'note' ? 'dictation.history.note' : 'dictation.page.savedToNote')}
      </Tag>
      {wasCopied && t('dictation.page.savedToNoteWhy')}
      <button
        type="button"
        className={linkClass}
        onClick={() => (noteId ? openNote(noteId) : setCurrentView('notes'))}
      >
        {t('dictation.page.openNote')}
      </button>
    </p>
  )
}
