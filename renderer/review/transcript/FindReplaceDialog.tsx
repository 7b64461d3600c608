/*
 * Replaces a word or phrase throughout the transcript of the meeting under review. Query,
 * replacement and options live in the dialog's state; the match count and the preview are worked
 * out from them at each render. `replace` hands the same values to `correctTranscript`, then
 * reports the count and has the summary written again.
 */
import { useRef, useState } from 'react'
import type { StoredLine } from '../../../common/meeting.ts'
import {
  countTranscriptMatches,
  type FindOptions,
  hasWordEdges,
  previewTranscriptReplace,
} from '../../../common/transcript/transcript-edit.ts'
import { Button } from '../../kit/Button.tsx'
import { isComposing } from '../../kit/behaviour/composing.ts'
import { useBusy } from '../../kit/busy.ts'
import { Labelled } from '../../kit/Labelled.tsx'
import layout from '../../kit/layout.module.css'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { showOutcome, useReview } from '../reviewed-meeting.ts'
import { refreshSummaryAfterChange } from '../summary-writing.ts'
import { correctTranscript } from './corrections.ts'
import styles from './FindReplaceDialog.module.css'

/**
 * Limits the preview alone; the count and the replacement are not given it.
 */
const PREVIEWED_LINES = 5

interface FindReplaceDialogProps {
  open: boolean
  lines: StoredLine[]
  onClose: () => void
}

/** Corrects a word that was misheard throughout the meeting. */
export function FindReplaceDialog({ open, lines, onClose }: FindReplaceDialogProps) {
  const t = useTranslate()
  const findField = useRef<HTMLInputElement>(null)
  const [query, setQuery] = useState('')
  const [replacement, setReplacement] = useState('')
  const [options, setOptions] = useState<Required<FindOptions>>({ caseSensitive: false, wholeWord: false })
  const [replacing, run] = useBusy()
  // A closed dialog skips the search, so typing state kept here costs nothing while the transcript
  // changes.
  const count = open ? countTranscriptMatches(lines, query, options) : 0
  // Decides whether the whole-word box can be used. An empty query leaves it usable, so the option
  // can be chosen before typing.
  const canBeWord = query === '' || hasWordEdges(query)

  const replace = async () => {
    // Read before the wait, because the user may open another meeting meanwhile: the note is then
    // dropped by `showOutcome` instead of appearing on the wrong page.
    const { meetingId, meeting } = useReview.getState()
    // Enter in the replacement field gets here without the button, so the button's disabled state
    // is not enough.
    if (!meetingId || count === 0 || replacing) return
    if (await run(correctTranscript({ find: query, replacement, options }))) {
      showOutcome(meetingId, { text: t('review.replacedNote', { count }), failed: false })
      // Notes are written again just where the meeting had some when the replacement began. Nobody
      // waits for this, so the dialog closes at once.
      void refreshSummaryAfterChange(meetingId, { withNotes: Boolean(meeting?.notes) })
    }
    // Reached whether or not the correction was stored. The options keep their values, and
    // cancelling, which calls `onClose` alone, clears nothing.
    setQuery('')
    setReplacement('')
    onClose()
  }

  // The two boxes differ: an unusable whole-word box appears unticked, yet `options.wholeWord`
  // keeps its value, so the tick returns once the query has word edges again. The status line
  // tells an empty query from one without matches.
  return (
    <ModalDialog
      open={open}
      title={t('review.findReplace')}
      description={t('review.findReplaceHint')}
      onClose={onClose}
      initialFocusRef={findField}
      panelClassName={styles.panel}
    >
      <div className={styles.fields}>
        <Labelled label={t('review.find')}>
          <TextField
            ref={findField}
            placeholder={t('review.findPlaceholder')}
            value={query}
            onChange={setQuery}
          />
        </Labelled>
        <Labelled label={t('review.replaceWith')}>
          <TextField
            placeholder={t('review.replacePlaceholder')}
            value={replacement}
            onChange={setReplacement}
            onKeyDown={event => {
              // An Enter that merely confirms text in an input method must not start the
              // replacement.
              if (event.key === 'Enter' && !isComposing(event)) void replace()
            }}
          />
        </Labelled>
      </div>
      <div className={styles.options}>
        <label>
          <input
            type="checkbox"
            checked={options.caseSensitive}
            onChange={event => setOptions({ ...options, caseSensitive: event.target.checked })}
          />
          {t('review.caseSensitive')}
        </label>
        <label title={canBeWord ? undefined : t('review.wholeWordUnavailable')}>
          <input
            type="checkbox"
            disabled={!canBeWord}
            checked={canBeWord && options.wholeWord}
            onChange={event => setOptions({ ...options, wholeWord: event.target.checked })}
          />
          {t('review.wholeWord')}
        </label>
      </div>
      <p role="status" className={layout.soft}>
        {query === ''
          ? t('review.findEmpty')
          : count === 0
            ? t('review.noMatches')
            : `${count} ${t(count === 1 ? 'review.matchOne' : 'review.matchMany')}`}
      </p>
      {count > 0 && <Preview {...{ lines, query, replacement, options }} />}
      <div className={layout.buttons}>
        <Button variant="ghost" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button disabled={count === 0 || replacing} onClick={() => void replace()}>
          {t('review.replaceAll')}
        </Button>
      </div>
    </ModalDialog>
  )
}

interface PreviewProps {
  lines: StoredLine[]
  query: string
  replacement: string
  options: FindOptions
}

/**
 * Rendered for at least one match. The rows have no state of their own, so their index will do as
 * the key when the query changes.
 */
function Preview({ lines, query, replacement, options }: PreviewProps) {
  return (
    <ul className={styles.preview}>
      {previewTranscriptReplace(lines, query, replacement, options, PREVIEWED_LINES).map(
        ({ before, after }, i) => (
          <li key={i}>
            <del>{before}</del>
            <ins>{after}</ins>
          </li>
        ),
      )}
    </ul>
  )
}
