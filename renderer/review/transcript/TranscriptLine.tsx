/*
 * Draws one transcript line with its time, speaker and text, and the pauses stored before and
 * after it. The text gives way to an editor while the line is corrected, and to a translation if
 * one is passed in. A correction goes from the editor through save to correctTranscript. If that
 * reports failure, the editor opens again with what was refused.
 */
import { type ComponentProps, memo, useState } from 'react'
import { formatElapsed } from '../../../common/clock.ts'
import type { StoredLine } from '../../../common/meeting.ts'
import { useFocusBack } from '../../kit/behaviour/focus-back.ts'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { type LineCorrection, LineEditor } from '../../speakers/LineEditor.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { useReview } from '../reviewed-meeting.ts'
import { correctTranscript } from './corrections.ts'
import { type SpeakerLook, SpeakerName } from './SpeakerName.tsx'
import styles from './TranscriptLines.module.css'

/** Citations find their line by this. */
export function lineElementId(number: number | ''): string {
  // An empty number yields the bare prefix, from which TranscriptLines builds its selector and
  // cuts the number out of an id.
  return `rev-utt-${number}`
}

interface TranscriptLineProps extends SpeakerLook {
  line: StoredLine
  /**
   * Null for a line that has no number. Its element then gets no id, so citations and the search
   * for drawn lines pass it by.
   */
  number: number | null
  cited: boolean
  /** Shown in place of the text. */
  translation: string | null
  isLocked: boolean
}

/**
 * Memo compares props one by one. The parent spreads the look into label and color, so a fresh
 * look object on a render doesn't by itself redraw the line.
 */
export const TranscriptLine = memo(function TranscriptLine(props: TranscriptLineProps) {
  const t = useTranslate()
  const { line, number, label, color, cited, translation, isLocked } = props
  // The line as it was when the editor opened, or null while it is closed. The correction is sent
  // together with this copy, not with whatever the line prop holds by then.
  const [corrected, setCorrected] = useState<StoredLine | null>(null)
  const [refused, setRefused] = useState<LineCorrection | null>(null)
  const edit = () => {
    setRefused(null)
    setCorrected(line)
  }
  // Closes the editor before waiting, as the correction is already shown while it is being stored.
  // On refusal both states are set again, so the editor returns with the same line and the user's
  // input. An edit that changes nothing also counts as done and leaves the editor closed.
  const save = async (seen: StoredLine, correction: LineCorrection) => {
    setCorrected(null)
    if (await correctTranscript({ seen, correction })) return
    setRefused(correction)
    setCorrected(seen)
  }
  const focusBack = useFocusBack()
  const time = `[${formatElapsed(line.start)}]`
  return (
    <>
      <Gap seconds={line.gapBefore} />
      <div
        id={number === null ? undefined : lineElementId(number)}
        className={classNames(styles.line, cited && styles.cited)}
      >
        <time className={layout.small}>{time}</time>
        <SpeakerName
          speakerId={line.speaker_id}
          label={label}
          color={color}
          className={`${layout.oneLine} ${styles.speaker}`}
        />
        {corrected ? (
          <div ref={focusBack.field}>
            <Corrector
              line={corrected}
              refused={refused}
              // a run may have put another line into this place
              onSave={correction => save(corrected, correction)}
              onCancel={() => setCorrected(null)}
            />
          </div>
        ) : translation ? (
          <span dir="auto" title={t('review.editOriginal')} className={styles.translation}>
            {translation}
          </span>
        ) : isLocked ? (
          <span dir="auto" title={t('review.editLocked')} lang={line.language}>
            {line.text}
          </span>
        ) : (
          // biome-ignore lint/a11y/useSemanticElements: the text of a real button can't be selected and copied
          <span
            ref={focusBack.text}
            role="button"
            tabIndex={0}
            dir="auto"
            title={t('review.editLine')}
            lang={line.language}
            className={styles.text}
            onClick={() => {
              // who marks text to copy it ends with a click, too
              if (getSelection()?.isCollapsed !== false) edit()
            }}
            onKeyDown={event => {
              // The span is no real button, so both keys have to be handled here. Preventing the
              // default keeps the space key from scrolling the page.
              if (event.key !== 'Enter' && event.key !== ' ') return
              event.preventDefault()
              // the caret heeds no earlier press
              getSelection()?.removeAllRanges()
              // Called without the check for a selection that a click needs, because a key press
              // doesn't end a selection made by mouse.
              edit()
            }}
          >
            {line.text}
          </span>
        )}
      </div>
      <Gap seconds={line.gapAfter} />
    </>
  )
})

function Gap({ seconds }: { seconds: number | undefined }) {
  const t = useTranslate()
  // Undefined and 0 both draw nothing.
  if (!seconds) return null
  return <p className={styles.gap}>{t('liveText.gapHere', { time: formatElapsed(seconds) })}</p>
}

type CorrectorProps = { line: StoredLine } & Pick<
  ComponentProps<typeof LineEditor>,
  'refused' | 'onSave' | 'onCancel'
>

/**
 * Reads the speakers in a component of its own, so only a line with an open editor subscribes to
 * them. The fallback to an empty list stands outside the selector, which thus returns just what
 * the store holds.
 */
function Corrector({ line, ...editing }: CorrectorProps) {
  const speakers = useReview(review => review.meeting?.metadata.speakers)
  return (
    <div className={styles.editor}>
      <LineEditor text={line.text} speakerId={line.speaker_id} speakers={speakers ?? []} {...editing} />
    </div>
  )
}
