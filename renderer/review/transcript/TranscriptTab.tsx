/*
 * Puts together the transcript page: translation switch, speakers, a bar of tools and the lines
 * themselves. The search text, the choice of translation and the lock live here and are passed
 * down. The cited line comes from the parent, and changes to it are requested through onCite.
 * Search and citation affect each other: a new citation empties the search, and emptying the
 * search by hand cites the line that was being read.
 */
import { Check, Copy, Replace } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { MeetingData } from '../../../common/meeting.ts'
import { defaultSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { Button } from '../../kit/Button.tsx'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { usePassing } from '../../kit/passing.ts'
import { SearchField } from '../../kit/SearchField.tsx'
import { shownName } from '../../speakers/shown-name.ts'
import { speakerColor } from '../../speakers/speaker-color.ts'
import { useTranslate } from '../../texts/language.tsx'
import { ReprocessButtons } from '../reprocess/ReprocessButtons.tsx'
import { RefusedRun, RunProgress } from '../reprocess/RunProgress.tsx'
import { useSpeakerRuns } from '../reprocess/speaker-runs.ts'
import { useReview } from '../reviewed-meeting.ts'
import { FindReplaceDialog } from './FindReplaceDialog.tsx'
import { type SpeakerLook, SpeakerName } from './SpeakerName.tsx'
import { firstLineBelow, TranscriptLines } from './TranscriptLines.tsx'
import styles from './TranscriptTab.module.css'
import { TranslationSwitch } from './TranslationSwitch.tsx'

const COPIED_MS = 2000

interface TranscriptTabProps {
  meetingId: string
  meeting: MeetingData
  /** The line to jump to, marked for a moment. */
  cited: { line: number } | null
  /**
   * Also called from here when a search is cleared, to bring the reader back to a line through the
   * same path as a citation.
   */
  onCite: (line: number) => void
}

export function TranscriptTab({ meetingId, meeting, cited, onCite }: TranscriptTabProps) {
  const { metadata, utterances } = meeting
  const t = useTranslate()
  const outcome = useReview(review => review.outcome)
  // what is corrected during a run would be gone after it
  const isLocked = useSpeakerRuns(runs => runs[meetingId] !== undefined)
  const [search, setSearch] = useState('')
  const [finding, setFinding] = useState(false)
  // Shared by the switch, which sets it, and the lines, which read it. It says what is wanted: a
  // line still without a translation shows its original text.
  const [translated, setTranslated] = useState(false)
  const { speakers } = metadata
  // Falls back to a default label for a speaker who is missing from the list or has an empty
  // label, so each line has something to show. Chips, lines and copied text all take their label
  // from here.
  const lookOf = (id: number): SpeakerLook => ({
    label: speakers.find(speaker => speaker.id === id)?.label || defaultSpeakerLabel(id),
    color: speakerColor(id, speakers),
  })
  // A line hidden by the search has no element to scroll to, so the search must go first. The
  // dependency is the object, not its number: citing the same line again with a new object clears
  // the search again.
  useEffect(() => {
    if (cited) setSearch('')
  }, [cited])
  // Measured for its lower edge, below which the lines count as readable.
  const tools = useRef<HTMLDivElement>(null)
  // The topmost line just before a search began. It stays put while the search text changes, and
  // serves as the way back if the search finds nothing.
  const lineBefore = useRef<number>(null)
  // Holds a line only while the search text is being shortened from its end, and null otherwise.
  const foundLine = useRef<number>(null)
  const changeSearch = (next: string) => {
    // Must be read before setSearch, while the hits of the old search are still drawn.
    const shownLine = firstLineBelow(tools.current!.getBoundingClientRect().bottom)
    if (!search) lineBefore.current = shownLine
    // what was read when the search began to be taken back, be it letter by letter
    foundLine.current = search.startsWith(next)
      ? (foundLine.current ?? shownLine ?? lineBefore.current)
      : null
    // Line numbers count from 1, so this test drops nothing but null.
    if (!next && foundLine.current) onCite(foundLine.current)
    setSearch(next)
  }

  return (
    <section>
      <TranslationSwitch meeting={meeting} translated={translated} onChange={setTranslated} />
      {speakers.length > 0 && (
        <div className={styles.speakers}>
          <h2 className={`${layout.small} ${styles.hint}`}>{t('review.speakersHint')}</h2>
          {speakers.map(({ id, label }) => (
            <SpeakerName
              key={id}
              speakerId={id}
              {...lookOf(id)}
              className={classNames(layout.oneLine, styles.chip, label === 'Me' && styles.me)}
            />
          ))}
        </div>
      )}
      <div ref={tools} className={styles.tools}>
        {outcome && (
          <div className={styles.outcome}>
            <Message kind={outcome.failed ? 'error' : 'info'}>{outcome.text}</Message>
          </div>
        )}
        <RunProgress meetingId={meetingId} />
        <RefusedRun meetingId={meetingId} />
        <SearchField
          label={t('review.searchTranscript')}
          value={search}
          onChange={changeSearch}
          className={styles.search}
        />
        <Button
          variant="ghost"
          title={t('review.findReplaceTooltip')}
          disabled={isLocked || utterances.length === 0}
          onClick={() => setFinding(true)}
        >
          <Replace size={16} aria-hidden />
          {t('review.findReplace')}
        </Button>
        <ReprocessButtons meetingId={meetingId} meeting={meeting} />
        <CopyButton
          meetingId={metadata.meeting_id}
          disabled={utterances.length === 0}
          text={() =>
            utterances
              .map(({ speaker_id, text }) => `${shownName(lookOf(speaker_id).label)}: ${text}`)
              .join('\n')
          }
        />
      </div>
      <TranscriptLines
        lines={utterances}
        lookOf={lookOf}
        search={search}
        hasSound={Boolean(meeting.audio_path)}
        cited={cited?.line ?? null}
        translated={translated}
        isLocked={isLocked}
      />
      <FindReplaceDialog open={finding} lines={utterances} onClose={() => setFinding(false)} />
    </section>
  )
}

interface CopyButtonProps {
  meetingId: string
  disabled: boolean
  /**
   * A function, so that the text is put together on a press and not on each render. The tab's
   * version takes all lines in the original, whatever is searched or translated.
   */
  text: () => string
}

function CopyButton({ meetingId, disabled, text }: CopyButtonProps) {
  const t = useTranslate()
  const [copied, setCopied] = usePassing<true>(COPIED_MS)
  const copy = async () => {
    // Awaited first: if the clipboard refuses, neither the event nor the check mark follows, and
    // the click handler swallows the error.
    await navigator.clipboard.writeText(text())
    const what = { kind: 'transcript', format: 'copy' }
    bridge()?.analytics.track('Export Used', { surface: 'desktop', ...what, meeting_id: meetingId })
    setCopied(true)
  }
  return (
    <Button
      variant="ghost"
      size="icon"
      aria-label={t('review.copyTranscript')}
      title={t('review.copyTranscript')}
      disabled={disabled}
      onClick={() => void copy().catch(() => {})}
    >
      {copied ? <Check size={16} /> : <Copy size={16} />}
    </Button>
  )
}
