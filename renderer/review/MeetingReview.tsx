/*
 * Shows one meeting under four tabs, with its chat beside them. A citation from the notes, the
 * transcript or the chat goes through `jumpToLine`, which opens the transcript and marks the line.
 * A focus left in the meeting store, such as a cited passage, does the same once the meeting has
 * loaded, and also sets where the recording starts. The page is keyed by the meeting, so tab, mark
 * and start position never carry over to another one.
 */
import { AudioLines, FileText, ListChecks, type LucideIcon, TextAlignStart } from 'lucide-react'
import { Activity, useCallback, useEffect, useState } from 'react'
import { withNamedOwners } from '../../common/summary/summary-owners.ts'
import { isSummaryFinished } from '../../common/summary/summary-text.ts'
import { goBackTo } from '../contacts/browser/browser-state.ts'
import { Button } from '../kit/Button.tsx'
import { pageClass } from '../kit/fields.ts'
import { usePassing } from '../kit/passing.ts'
import { EmptyState, LoadingState } from '../kit/QueryState.tsx'
import tabStyles from '../kit/Tabs.module.css'
import { useMeetingStore } from '../store/meeting-store.ts'
import type { TextKey } from '../texts/dictionary.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './MeetingReview.module.css'
import { NotesTab } from './NotesTab.tsx'
import { RecordingsTab } from './RecordingsTab.tsx'
import { ReviewChat } from './ReviewChat.tsx'
import { ReviewHeader } from './ReviewHeader.tsx'
import { useReview } from './reviewed-meeting.ts'
import { SummaryTab } from './SummaryTab.tsx'
import { useScrollPlaces } from './scroll-places.ts'
import { trackViewedOnce } from './track-viewed.ts'
import { lineToShow } from './transcript/line-numbers.ts'
import { TranscriptTab } from './transcript/TranscriptTab.tsx'
import { useReviewedMeeting } from './use-reviewed-meeting.ts'

type ReviewTab = 'notes' | 'transcript' | 'summary' | 'recordings'

/**
 * The order here is the order on the page; the summary is the one that opens first.
 */
const tabs: Array<[tab: ReviewTab, name: TextKey, Icon: LucideIcon]> = [
  ['notes', 'review.tabNotes', ListChecks],
  ['transcript', 'review.tabTranscript', TextAlignStart],
  ['summary', 'review.tabSummary', FileText],
  ['recordings', 'review.tabRecordings', AudioLines],
]

const HIGHLIGHT_MS = 2400

/** One meeting of the library, to be read, corrected and played. */
export function MeetingReview() {
  const meetingId = useMeetingStore(store => store.selectedMeetingId)
  // another meeting starts with a fresh page
  return <MeetingReviewPage key={meetingId} meetingId={meetingId} />
}

function MeetingReviewPage({ meetingId }: { meetingId: string | null }) {
  const t = useTranslate()
  const { meeting, loading } = useReviewedMeeting(meetingId)
  const problem = useReview(review => review.problem)
  const focus = useMeetingStore(store => store.reviewFocus)
  const [tab, setTab] = useState<ReviewTab>('summary')
  // An object and not the bare number, so that citing the same line twice in a row is still a new
  // value.
  const [cited, setCited] = usePassing<{ line: number }>(HIGHLIGHT_MS)
  // Kept here and not in the recordings tab, which is mounted only while it is open. The position
  // waits until the player has loaded a file, and is then cleared so that it applies once.
  const [startAt, setStartAt] = useState<number | null>(null)

  const { page, leaveTab } = useScrollPlaces(tab)
  const openTab = useCallback(
    (next: ReviewTab) => {
      // Comes before the change of state, while the page still shows the old tab.
      leaveTab()
      setTab(next)
    },
    [leaveTab],
  )

  const jumpToLine = useCallback(
    (line: number) => {
      openTab('transcript')
      setCited({ line })
    },
    [openTab],
  )

  useEffect(() => {
    // A focus on another meeting stays in the store, and one on this meeting waits until its
    // utterances are there.
    if (!meeting || !focus || focus.meetingId !== meetingId) return
    const line = lineToShow(meeting.utterances, focus)
    // An explicit start wins over that of the line, and `??` lets a start of 0 seconds count.
    setStartAt(focus.startSec ?? line?.start ?? null)
    // Uses the focus up. If it stayed, each later change to the meeting would pull the user back
    // to this line.
    useMeetingStore.getState().setReviewFocus(null)
    // Without a matching line the tab stays as it is, and only the start position is set.
    if (line) jumpToLine(line.number)
  }, [meeting, focus, meetingId, jumpToLine])

  // Booleans instead of the meeting and its summary keep the effect below from running on every
  // correction.
  const isLoaded = meeting !== null
  const hasSummary = isSummaryFinished(meeting?.summary)
  useEffect(() => {
    if (!meetingId || !isLoaded) return
    if (tab === 'transcript') trackViewedOnce('Transcript Viewed', meetingId)
    // A summary that is still being written doesn't count as viewed; the effect runs again when it
    // finishes with the tab open.
    if (tab === 'summary' && hasSummary) trackViewedOnce('Summary Viewed', meetingId)
  }, [meetingId, isLoaded, tab, hasSummary])

  // A meeting that is already there stays on screen even while `loading` is true.
  if (!meetingId || !meeting) {
    if (loading) return <LoadingState />
    return (
      <EmptyState text={problem || t('review.notFound')}>
        <Button data-back variant="secondary" onClick={goBack}>
          {t('common.back')}
        </Button>
      </EmptyState>
    )
  }

  // Notes and transcript stay mounted inside `Activity`, so they keep their state while hidden,
  // although their effects are cleaned up. Summary and recordings are mounted anew each time, and
  // leaving the recordings removes the player.
  return (
    <div className={styles.column} data-fills-window>
      <article ref={page} tabIndex={-1} className={styles.page}>
        <ReviewHeader metadata={meeting.metadata} onBack={goBack} />
        <nav className={`${tabStyles.list} ${styles.tabs}`}>
          {tabs.map(([each, name, Icon]) => (
            <button
              key={each}
              type="button"
              className={tabStyles.tab}
              aria-current={each === tab ? 'page' : undefined}
              onClick={() => openTab(each)}
            >
              <Icon size={16} aria-hidden />
              {t(name)}
            </button>
          ))}
        </nav>
        <div className={`${pageClass} ${styles.body}`}>
          <Activity mode={tab === 'notes' ? 'visible' : 'hidden'}>
            <NotesTab meetingId={meetingId} meeting={meeting} onCite={jumpToLine} />
          </Activity>
          {tab === 'summary' && (
            <SummaryTab
              meetingId={meetingId}
              summary={withNamedOwners(meeting.summary, meeting.metadata.speakers)}
            />
          )}
          <Activity mode={tab === 'transcript' ? 'visible' : 'hidden'}>
            <TranscriptTab meetingId={meetingId} meeting={meeting} cited={cited} onCite={jumpToLine} />
          </Activity>
          {tab === 'recordings' && (
            <RecordingsTab meeting={meeting} startAt={startAt} onLoaded={() => setStartAt(null)} />
          )}
        </div>
      </article>
      <ReviewChat meetingId={meetingId} meeting={meeting} onCite={jumpToLine} />
    </div>
  )
}

/**
 * Reads the view to return to at the moment of the click, so the page needn't subscribe to it.
 */
function goBack(): void {
  goBackTo(useMeetingStore.getState().reviewReturnView)
}
