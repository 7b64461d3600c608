/*
 * Shows one company meeting with its summary, transcript and a chat beside them. The outer
 * component loads the meeting named in the store and shows progress or a refusal until there is
 * data without an error. OpenMeeting then owns the tab and the flash. Both the place the member
 * arrived at and a citation pressed in the chat go through jumpTo, which picks the tab and marks
 * the target, after which an effect scrolls to it.
 */
import { useEffect, useRef, useState } from 'react'
import { formatClock } from '../../../common/clock.ts'
import type { CompanyMeeting } from '../../../common/company/meetings.ts'
import { useCopiedLines } from '../../kit/copied-lines.ts'
import layout from '../../kit/layout.module.css'
import { usePassing } from '../../kit/passing.ts'
import { Tabs } from '../../kit/Tabs.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { shownTitle } from '../../texts/shown-title.ts'
import { useCompanyMember, useCompanyStore } from '../company-store.ts'
import { Note, PageHeader, Progress } from '../controls/Blocks.tsx'
import frame from '../controls/frame.module.css'
import { useCompanyQuery } from '../controls/requests.ts'
import { MeetingChatSidePanel } from './MeetingChatSidePanel.tsx'
import { MeetingFacts } from './MeetingFacts.tsx'
import { Refusal } from './Refusal.tsx'
import styles from './viewer.module.css'

const VIEWER_FLASH_MS = 4000
const viewerTabs = ['summary', 'transcript'] as const

/** A line's number, or the summary. */
type Target = number | 'summary'

/** One company meeting, read only. */
export function CompanyMeetingViewer() {
  const t = useTranslate()
  const meetingId = useCompanyStore(store => store.openMeetingId) ?? ''
  const arrival = useCompanyStore(
    ({ openLine, openSummary }): Target | null => openLine ?? (openSummary ? 'summary' : null),
  )
  const { data, error, detail, reload } = useCompanyQuery(['meeting', meetingId], company =>
    company.meeting(meetingId),
  )
  // An error wins over data that is already there, so a meeting that can no longer be read gives
  // way to the refusal. The key resets tab, flash and chat when another meeting opens.
  if (data && !error)
    return <OpenMeeting key={meetingId} meeting={data} meetingId={meetingId} arrival={arrival} />
  return (
    <div className={frame.page}>
      <PageHeader onBack={useCompanyStore.getState().closeMeeting} />
      {error ? (
        <Refusal meetingId={meetingId} error={error} detail={detail} onRetry={reload} />
      ) : (
        <Progress>{t('company.viewer.loading')}</Progress>
      )}
    </div>
  )
}

function OpenMeeting({
  meeting,
  meetingId,
  arrival,
}: {
  meeting: CompanyMeeting
  meetingId: string
  /**
   * Null when the meeting was opened without a place to go to. The summary tab then shows without
   * a flash.
   */
  arrival: Target | null
}) {
  const t = useTranslate()
  const isMine = useCompanyMember()?.userId === meeting.ownerUserId
  // Starts on the tab of the arrival target, so the first render already shows the right one
  // before the effect below runs.
  const [tab, setTab] = useState<(typeof viewerTabs)[number]>(
    typeof arrival === 'number' ? 'transcript' : 'summary',
  )
  // a record, so that the same citation pressed again jumps again
  const [flash, setFlash] = usePassing<{ target: Target }>(VIEWER_FLASH_MS)
  // The div behind this ref is keyed by tab, so each switch builds a new one and the scroll
  // position of one tab doesn't carry over to the other.
  const content = useRef<HTMLDivElement>(null)
  const transcript = useRef<HTMLDivElement>(null)
  // The transcript is a virtual list, so the lines are supplied from the meeting's data and not
  // read from the rows on the page.
  useCopiedLines(transcript, {
    drawn: '[data-index] > p',
    // This is the row's position in the list, taken from the data-index of the element around the
    // paragraph. It is not the meeting's own line number, which citations use.
    placeOf: line => Number(line.parentElement?.dataset.index),
    lines: () => meeting.lines.map(line => ({ ...line, time: formatClock(line.start) })),
  })

  // Sets the tab together with the flash: a target on the hidden tab has no element to scroll to
  // until its tab is drawn.
  const jumpTo = (target: Target) => {
    setTab(target === 'summary' ? 'summary' : 'transcript')
    setFlash({ target })
  }
  // Also covers a new arrival in the meeting that is already open, where the key stays the same
  // and the initial tab state isn't read again.
  useEffect(() => {
    if (arrival !== null) jumpTo(arrival)
  }, [arrival])
  useEffect(() => {
    if (!flash) return
    // Waits for the next frame so that the new tab and the flashed row, which keepMounted asks the
    // list to hold even when it is far out of view, can be found. A line is centred to show what
    // surrounds it, while the summary moves no further than needed.
    const frame = requestAnimationFrame(() =>
      content.current
        ?.querySelector('[data-flash="true"]')
        ?.scrollIntoView({ block: flash.target === 'summary' ? 'nearest' : 'center' }),
    )
    // Drops a scroll that is still waiting when a newer jump replaces it or the viewer closes.
    return () => cancelAnimationFrame(frame)
  }, [flash])

  const title = shownTitle(meeting.title)
  return (
    <div className={frame.fullPage}>
      <PageHeader
        title={title}
        subtitle={<MeetingFacts meeting={meeting} isMine={isMine} />}
        onBack={useCompanyStore.getState().closeMeeting}
      />
      <div className={styles.split}>
        <Tabs
          label={title}
          tabs={viewerTabs.map(value => ({ value, label: t(`company.review.${value}`) }))}
          value={tab}
          onChange={setTab}
          className={frame.fill}
          panelClassName={frame.tabPanel}
        >
          <div key={tab} ref={content} className={frame.scroll}>
            {tab === 'summary' && (
              <div className={styles.passage} data-flash={flash?.target === 'summary'}>
                {meeting.summary ? (
                  <MarkdownView source={meeting.summary} />
                ) : (
                  <Note>{t('company.viewer.noSummary')}</Note>
                )}
              </div>
            )}
            {tab === 'transcript' && meeting.lines.length === 0 && (
              <Note>{t('company.viewer.noTranscript')}</Note>
            )}
            {tab === 'transcript' && (
              <div ref={transcript}>
                <VirtualList
                  items={meeting.lines}
                  itemKey={(_, index) => index}
                  height={() => 60}
                  keepMounted={({ line }) => line === flash?.target}
                >
                  {({ line, start, speaker, text }) => (
                    <p className={styles.passage} data-flash={line === flash?.target}>
                      <span className={layout.small}>[{formatClock(start)}]</span>{' '}
                      <span className={layout.strong}>{speaker}</span>{' '}
                      <span dir="auto" className={layout.soft}>
                        {text}
                      </span>
                    </p>
                  )}
                </VirtualList>
              </div>
            )}
            {!isMine && <p className={`${layout.small} ${styles.logged}`}>{t('company.viewer.logged')}</p>}
          </div>
        </Tabs>
        <MeetingChatSidePanel meetingId={meetingId} lines={meeting.lines} onCitation={jumpTo} />
      </div>
    </div>
  )
}
