/*
 * Draws one bullet of the meeting notes as a list item, along with the speaker names used in and
 * around such bullets. The bullet's kind picks the mark in front, and a citation button at the end
 * hands the cited line number to `onCite`. The optional list of speakers is passed down to the
 * name, where it decides between plain coloured text and a chip.
 */
import { CircleHelp, Square, SquareCheckBig } from 'lucide-react'
import { memo } from 'react'
import type { MeetingSpeaker, NotesBullet } from '../../common/meeting.ts'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { CitationButton } from '../kit/CitationButton.tsx'
import { classNames } from '../kit/class-names.ts'
import layout from '../kit/layout.module.css'
import { SpeakerChip } from '../speakers/SpeakerChip.tsx'
import { shownName } from '../speakers/shown-name.ts'
import { speakerColor } from '../speakers/speaker-color.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './NotesPanel.module.css'

/**
 * The single outer group makes `split` keep the figures, at the odd places of its result: "Up 12%
 * to 3.5M" gives "Up ", "12%", " to ", "3.5M" and "", so `i % 2` picks what to mark. A second
 * capturing group would break that.
 */
const FIGURE = /((?:[¥$€£]\s?)?\d[\d.,]*(?:\s?%)?(?:\s?[円万億kKM])?)/

interface NoteBulletProps {
  bullet: NotesBullet
  onCite: (line: number) => void
  speakers?: MeetingSpeaker[]
  /** An action that is done or called off. */
  settled?: boolean
}

/**
 * A bullet object built anew with the same id, text and speaker keeps its row. `onCite` and
 * `speakers` are compared by identity, so a caller that makes them afresh on every render undoes
 * the saving.
 */
export const NoteBullet = memo(
  function NoteBullet({ bullet, onCite, speakers, settled = false }: NoteBulletProps) {
    const t = useTranslate()
    const { kind, depth, speakerId, ownerId, emoji, cite } = bullet
    const text = shownName(bullet.text)
    const ActionMark = settled ? SquareCheckBig : Square
    // Speaker 0 is valid, hence the type check. An action by speaker 2 that speaker 2 also owns
    // shows no name here, while one owned by speaker 3 does.
    const namesSpeaker = typeof speakerId === 'number' && !(kind === 'action' && ownerId === speakerId)
    return (
      <li
        dir="auto"
        className={classNames(
          styles.bullet,
          kind === 'decision' && styles.decision,
          depth === 1 && styles.sub,
        )}
      >
        {kind === 'action' ? (
          <ActionMark
            size={15}
            role="img"
            aria-label={t(settled ? 'notes.actionDone' : 'notes.action')}
            className={styles.action}
          />
        ) : kind === 'question' ? (
          <CircleHelp size={15} role="img" aria-label={t('notes.question')} />
        ) : (
          kind !== 'decision' && <span className={styles.dot} />
        )}
        <p className={settled ? layout.struck : undefined}>
          {namesSpeaker && (
            <>
              {/* a name tells nothing about the direction of the text */}
              <bdi>
                <NotesSpeaker speakerId={speakerId} speakers={speakers} />
              </bdi>{' '}
            </>
          )}
          {emoji && `${emoji} `}
          {kind === 'number'
            ? text.split(FIGURE).map((part, i) => (i % 2 ? <mark key={i}>{part}</mark> : part))
            : text}
          {typeof cite === 'number' && (
            <CitationButton title={t('citations.goToLine', { n: cite })} onClick={() => onCite(cite)}>
              [{cite}]
            </CitationButton>
          )}
        </p>
      </li>
    )
  },
  // highlights are built anew with every line, and there may be thousands
  (a, b) =>
    a.onCite === b.onCite &&
    a.speakers === b.speakers &&
    a.settled === b.settled &&
    a.bullet.id === b.bullet.id &&
    a.bullet.text === b.bullet.text &&
    a.bullet.speakerId === b.bullet.speakerId,
)

/** Without a list of speakers the meeting is live, and a click on the name changes it. */
export function NotesSpeaker({ speakerId, speakers }: { speakerId: number; speakers?: MeetingSpeaker[] }) {
  if (!speakers) return <SpeakerChip speakerId={speakerId} />
  // An id that isn't in the list and an empty label both end in the default label, as `||` below
  // passes over undefined and ''.
  const label = speakers.find(({ id }) => id === speakerId)?.label
  return (
    <span className={styles.speaker} style={{ color: speakerColor(speakerId, speakers) }}>
      {shownName(label || defaultSpeakerLabel(speakerId))}
    </span>
  )
}
