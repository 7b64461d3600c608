/*
 * Shows an entity's events page by page, each with an icon, a date, a link to its source where
 * there is one, and an undo button. Each page is an `EntityTimeline` with its own query, and it
 * renders the following page inside itself once the user asks for it. Pages are chained by the
 * cursor that the previous answer returned.
 */
import {
  AlarmClock,
  CalendarDays,
  Link,
  type LucideIcon,
  NotebookPen,
  Pencil,
  Sparkles,
  Unlink,
} from 'lucide-react'
import { useState } from 'react'
import { citationTargetOrNull } from '../../../common/answers/citations.ts'
import { ITEM_KINDS } from '../../../common/memory/records.ts'
import type { TimelineEvent } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { type Translate, useTranslate } from '../../texts/language.tsx'
import { useMemoryQuery } from '../client/query.ts'
import { TextLink, UndoButton, useShortDate } from '../display/Links.tsx'
import { MemoryQueryState } from '../display/MemoryQueryState.tsx'
import { MutedNote } from '../display/Sections.tsx'
import { hubChangeText } from '../hub/hub-texts.ts'
import styles from './person.module.css'

const PAGE_SIZE = 20

/**
 * Typed as a full record, so a new event kind fails to compile until it has an icon.
 */
const marks: Record<TimelineEvent['kind'], LucideIcon> = {
  meeting: CalendarDays,
  item: Sparkles,
  commitment_due: AlarmClock,
  relation_start: Link,
  relation_end: Unlink,
  note: NotebookPen,
  user_edit: Pencil,
}

/** One page of events, which renders the next one when the user asks for more. */
export function EntityTimeline({ entityId, cursor }: { entityId: string; cursor?: string }) {
  // The first page has no cursor. That is also how the empty note is limited to it: a later page
  // without events stays blank.
  const t = useTranslate()
  // The cursor is part of the key, because pages of one entity would otherwise share a query.
  const query = useMemoryQuery(['timeline', entityId, cursor], memory =>
    memory.timeline({ entityId, cursor, limit: PAGE_SIZE }),
  )
  // Belongs to this page alone. Once set, the button gives way to the next page, which brings its
  // own; with full pages, 45 events take two clicks.
  const [showsMore, setShowsMore] = useState(false)
  return (
    <MemoryQueryState query={query}>
      {({ events, nextCursor }) => (
        <>
          {events.length === 0 && !cursor && <MutedNote>{t('memory.person.timelineEmpty')}</MutedNote>}
          {events.map((event, i) => (
            <EventRow key={i} event={event} />
          ))}
          {nextCursor &&
            (showsMore ? (
              <EntityTimeline entityId={entityId} cursor={nextCursor} />
            ) : (
              <Button variant="ghost" size="sm" onClick={() => setShowsMore(true)}>
                {t('memory.person.loadMore')}
              </Button>
            ))}
        </>
      )}
    </MemoryQueryState>
  )
}

function EventRow({
  event: { kind, title, detail, at, meetingId, evidence, undoToken = null },
}: {
  event: TimelineEvent
}) {
  const t = useTranslate()
  const shortDate = useShortDate()
  const { openReviewAt, openMeetingReview } = useMeetingStore.getState()
  // The fallback covers a kind that the backend sends but this table doesn't know.
  const Mark = marks[kind] ?? marks.item
  const target = citationTargetOrNull(evidence)
  // The cited passage wins over the meeting as a whole, being more exact. With neither, `open` is
  // falsy and the title is plain text.
  const open = target ? () => openReviewAt(target) : meetingId && (() => openMeetingReview(meetingId))
  // For the user's own edits the title isn't ready to show and is turned into a sentence first.
  const text = kind === 'user_edit' ? hubChangeText(title, t) : title
  return (
    <div className={layout.row}>
      <Mark size={15} strokeWidth={1.75} aria-hidden className={styles.mark} />
      <div className={layout.grow}>
        {open ? <TextLink onClick={open}>{text}</TextLink> : text}
        {detail && <MutedNote>{detailText(kind, detail, t)}</MutedNote>}
      </div>
      <span className={layout.date}>{shortDate(at)}</span>
      <UndoButton undoToken={undoToken} />
    </div>
  )
}

const commitmentStates = ['open', 'overdue', 'likely_done', 'done', 'cancelled'] as const

/** For items and due dates the detail is a stored word, not a text for the user. */
function detailText(kind: TimelineEvent['kind'], detail: string, t: Translate): string {
  // A detail is translated only if it is a known word for its kind. `overdue` on a due date
  // becomes `memory.commitment.overdue`, while the same word on a meeting, or an unknown state, is
  // shown as it stands. `find` also narrows the string, so the text keys type-check.
  const itemKind = kind === 'item' && ITEM_KINDS.find(each => each === detail)
  const state = kind === 'commitment_due' && commitmentStates.find(each => each === detail)
  return itemKind ? t(`memory.kinds.${itemKind}`) : state ? t(`memory.commitment.${state}`) : detail
}
