/*
 * Renders the notes of a running or saved meeting: a status line, the headline, and the bullets
 * sorted into buckets. The panel counts the bullets and passes the sections on to a memoised list,
 * which has them grouped and draws a row for each. Unless the caller turns scrolling off, a frame
 * around the content follows its end as the count changes. The frame stops following when the user
 * scrolls up and resumes near the end.
 */
import { ArrowDown } from 'lucide-react'
import { memo, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MeetingSpeaker, NotesSection } from '../../common/meeting.ts'
import { Button } from '../kit/Button.tsx'
import { usePrefersReducedMotion } from '../kit/behaviour/reduced-motion.ts'
import { Spinner } from '../kit/Spinner.tsx'
import { shownName } from '../speakers/shown-name.ts'
import { useTranslate } from '../texts/language.tsx'
import { bucketNotes, UNGROUPED } from './buckets.ts'
import { NoteBullet, NotesSpeaker } from './NoteBullet.tsx'
import styles from './NotesPanel.module.css'
import type { LiveNotesMode } from './rolling-notes.ts'

/**
 * In pixels: a view that ends this close to the bottom still counts as being at the end.
 */
const NEAR_END = 50

interface NotesStatus {
  generating: boolean
  mode: LiveNotesMode
  onRetry: () => void
}

/**
 * These are the props of the memoised `Buckets`, so each should keep its identity while its
 * content is unchanged.
 */
interface NotesContent {
  sections: NotesSection[]
  onCite: (line: number) => void
  /** Those of a saved meeting; without them the names come from the running one. */
  speakers?: MeetingSpeaker[]
  /** The actions that are done or called off. */
  settledIds?: ReadonlySet<string>
}

interface NotesPanelProps extends NotesStatus, NotesContent {
  headline: string | null
  toolbar?: ReactNode
  /** Off: the content lies in the caller's page as it is. */
  scroll?: boolean
}

/** A meeting's notes: decisions first, then who owes what, open questions, and the rest. */
export function NotesPanel(props: NotesPanelProps) {
  const t = useTranslate()
  const {
    sections,
    headline,
    generating,
    mode,
    onRetry,
    onCite,
    speakers,
    settledIds,
    toolbar,
    scroll = true,
  } = props
  // Counts sub-bullets too. It decides between headline and empty message, and it is what the
  // scrolling frame watches, so notes reworded without a change in number don't move the view.
  const total = sections.reduce((sum, { bullets }) => sum + bullets.length, 0)
  const content = (
    <div className={styles.notes}>
      {(mode !== 'live' || generating || toolbar) && (
        <div className={styles.top}>
          <NotesStatusLine generating={generating} mode={mode} onRetry={onRetry} />
          {toolbar}
        </div>
      )}
      {headline && total > 0 && (
        <p dir="auto" className={styles.headline}>
          {shownName(headline)}
        </p>
      )}
      {total === 0 && (
        <p className={styles.status}>
          {mode === 'live' && <span className={styles.pulse} />}
          {t('notes.empty')}
        </p>
      )}
      <Buckets sections={sections} onCite={onCite} speakers={speakers} settledIds={settledIds} />
    </div>
  )
  return scroll ? <FollowingEnd length={total}>{content}</FollowingEnd> : content
}

/**
 * In live mode between updates all three conditions are false and the paragraph is empty; it is
 * still drawn when a toolbar shares the row.
 */
function NotesStatusLine({ generating, mode, onRetry }: NotesStatus) {
  const t = useTranslate()
  return (
    <p role="status" className={styles.status}>
      {mode === 'disabled' && t('notes.disabled')}
      {mode === 'fallback' && (
        <>
          {t('notes.fallback')}
          <Button variant="secondary" size="xs" onClick={onRetry}>
            {t('notes.retry')}
          </Button>
        </>
      )}
      {mode === 'live' && generating && (
        <>
          <Spinner size={14} />
          {t('notes.thinking')}
        </>
      )}
    </p>
  )
}

/**
 * Memoised so that a change of `generating` or `mode` alone, which redraws the panel, doesn't
 * group the bullets again.
 */
const Buckets = memo(function Buckets({ sections, onCite, speakers, settledIds }: NotesContent) {
  const t = useTranslate()
  // The ungrouped key gets no heading. Otherwise a numeric owner is shown as a speaker, then comes
  // the label, and a group with neither is headed as unassigned.
  return bucketNotes(sections).map(({ labelKey, groups }) => (
    <section key={labelKey} className={styles.bucket}>
      <h3>{t(labelKey)}</h3>
      {groups.map(({ key, label, ownerId, bullets }) => (
        <div key={key} className={styles.group}>
          {key !== UNGROUPED && (
            <h4 dir="auto">
              {ownerId === undefined ? (
                (label ?? t('notes.unassigned'))
              ) : (
                <NotesSpeaker speakerId={ownerId} speakers={speakers} />
              )}
            </h4>
          )}
          <ul>
            {bullets.map(bullet => (
              <NoteBullet
                key={bullet.id}
                bullet={bullet}
                onCite={onCite}
                speakers={speakers}
                settled={settledIds?.has(bullet.id)}
              />
            ))}
          </ul>
        </div>
      ))}
    </section>
  ))
})

/** Scrolls to its end when `length` changes, unless the user has scrolled away from there. */
function FollowingEnd({ length, children }: { length: number; children: ReactNode }) {
  const t = useTranslate()
  const still = usePrefersReducedMotion()
  const scroller = useRef<HTMLElement>(null)
  // The scroll position at the previous event, kept in a ref since a change of it needs no redraw.
  const lastTop = useRef(0)
  const [following, setFollowing] = useState(true)
  const toEnd = () =>
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight, behavior: still ? 'instant' : 'smooth' })
  // An effect event reads the current `following` and motion preference without making them
  // dependencies; as dependencies, they would cause a scroll when they change and not just when
  // the length does.
  const follow = useEffectEvent(() => following && toEnd())
  // `void` drops the `false` that `follow` may return, as an effect may return nothing but a
  // cleanup function.
  useEffect(() => void follow(), [length])
  return (
    <div className={styles.frame}>
      <section
        ref={scroller}
        aria-label={t('meeting.notes')}
        className={styles.scroller}
        onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
          // our own glide only ever moves down
          if (scrollHeight - scrollTop - clientHeight <= NEAR_END) setFollowing(true)
          else if (scrollTop < lastTop.current) setFollowing(false)
          // Stored after the comparison above, which needs the earlier value. With a height of
          // 1000 and a view of 400 the end is at 600: moving up to 500 leaves 100 below and stops
          // the following. If the height then were 1200 and a glide passed 650 on its way down
          // from 600, neither branch would apply and following would go on.
          lastTop.current = scrollTop
        }}
      >
        {children}
      </section>
      {!following && (
        <Button variant="secondary" size="sm" className={styles.jump} onClick={toEnd}>
          <ArrowDown size={14} aria-hidden />
          {t('meeting.jumpToLatest')}
        </Button>
      )}
    </div>
  )
}
