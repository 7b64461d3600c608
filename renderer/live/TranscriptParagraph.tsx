/*
 * Draws one paragraph of the live transcript: a note about a gap, the speaker with the time, and
 * then the lines or the editor. A final line acts as a button that reports its id through onEdit;
 * the parent decides what is edited and hands that line back as edited. The paragraph is memoised,
 * which helps only as long as the parent passes the same objects and callbacks again.
 */
import { Fragment, memo } from 'react'
import { formatElapsed } from '../../common/clock.ts'
import type { Utterance } from '../../common/meeting.ts'
import { isCorrected } from '../../common/transcript/transcript-edit.ts'
import { classNames } from '../kit/class-names.ts'
import layout from '../kit/layout.module.css'
import { SpeakerChip } from '../speakers/SpeakerChip.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { LiveLineEditor } from './LiveLineEditor.tsx'
import type { Paragraph } from './passages.ts'
import styles from './TranscriptParagraph.module.css'

export interface TranscriptParagraphProps {
  paragraph: Paragraph
  isTabStop: boolean
  showTranslation: boolean
  /** The line that is being corrected, if it is in here. It is a paragraph of its own. */
  edited: Utterance | null
  onEdit: (id: string) => void
  onEditEnd: (id: string) => void
}

export const TranscriptParagraph = memo(function TranscriptParagraph({
  paragraph: { key, lines, continues },
  isTabStop,
  showTranslation,
  edited,
  onEdit,
  onEditEnd,
}: TranscriptParagraphProps) {
  const t = useTranslate()
  // Speaker, start time and gap are taken from the first line, so a paragraph without lines draws
  // nothing.
  const [first] = lines
  if (!first) return null
  // With -1 the chip and the lines can still be focused by a click or by code, but the Tab key
  // passes them by.
  const tabIndex = isTabStop ? 0 : -1
  // until a sentence has ended, the built-in recogniser shows it under whoever spoke last
  const assumed = lines.findLast(line => line.isStandIn && !line.is_final)
  // A paragraph that continues the previous one repeats neither speaker nor time and shows no gap.
  // The gap is compared with undefined because 0 is a valid time that a plain truth test would
  // drop.
  return (
    <div data-paragraph={key} className={classNames(styles.paragraph, continues && styles.continues)}>
      {first.gapBefore !== undefined && !continues && (
        <p className={styles.gap}>{t('liveText.gapHere', { time: formatElapsed(first.gapBefore) })}</p>
      )}
      <div className={styles.head}>
        {!continues && (
          <>
            <SpeakerChip
              speakerId={first.speaker_id}
              assumed={assumed}
              isAlone={assumed === first}
              tabIndex={tabIndex}
            />
            <time className={layout.small}>{formatElapsed(first.start)}</time>
          </>
        )}
      </div>
      {edited ? (
        <LiveLineEditor line={edited} onEnd={onEditEnd} />
      ) : (
        <p dir="auto" className={styles.text}>
          {lines.map(line => (
            <Fragment key={line.id}>
              <Line line={line} showTranslation={showTranslation} onEdit={onEdit} tabIndex={tabIndex} />{' '}
            </Fragment>
          ))}
        </p>
      )}
    </div>
  )
})

interface LineProps {
  line: Utterance
  showTranslation: boolean
  onEdit: (id: string) => void
  tabIndex: number
}

function Line({ line, showTranslation, onEdit, tabIndex }: LineProps) {
  const t = useTranslate()
  // Once translation has a problem, no line counts as pending; otherwise untranslated lines would
  // keep the unsure look and the waiting title.
  const isTranslating = useMeetingStore(store => !store.translationProblem)
  const { id, text, translation, language, is_final } = line
  // A line that isn't final can't be edited yet: it gets no role, no tab stop and no data-line.
  if (!is_final) {
    return (
      <span lang={language} className={classNames(styles.line, styles.unsure)}>
        {text}
      </span>
    )
  }

  const corrected = isCorrected(line)
  // A corrected line is not shown as waiting, even without a translation: it appears in its own
  // text with the title for edited lines.
  const isPending = showTranslation && isTranslating && !translation && !corrected
  const title = isPending
    ? t('meeting.translatingLine')
    : t(corrected ? 'meeting.lineEdited' : 'meeting.editLiveLine')
  // The language is left off while the translation is shown, as it describes the original text. In
  // the click handler only a real marked range blocks editing; if there is no selection object,
  // the comparison with false still lets the click through.
  return (
    // biome-ignore lint/a11y/useSemanticElements: the text of a real button can't be selected and copied
    <span
      role="button"
      tabIndex={tabIndex}
      data-line={id}
      title={title}
      lang={showTranslation && translation ? undefined : language}
      className={classNames(styles.line, isPending && styles.unsure, corrected && styles.corrected)}
      onClick={() => {
        // who marks text to copy it ends with a click, too
        if (getSelection()?.isCollapsed !== false) onEdit(id)
      }}
      onKeyDown={event => {
        // The browser doesn't turn Enter into a click on a span, whatever its role, so the key is
        // handled here.
        if (event.key === 'Enter') {
          event.preventDefault()
          // the caret heeds no earlier press
          getSelection()?.removeAllRanges()
          onEdit(id)
        }
      }}
    >
      {showTranslation && translation ? translation : text}
    </span>
  )
}
