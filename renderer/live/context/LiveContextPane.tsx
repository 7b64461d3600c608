/*
 * Shows the briefing that useLiveContext keeps for the meeting, under a header with the progress
 * and a button to refresh. When there is no briefing to show, a short note takes its place. A
 * briefing is drawn from the project down to the people and then to related passages of earlier
 * meetings, which open in a preview.
 */
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { HistoryPassage } from '../../../common/answers/citations.ts'
import type { MeetingBriefing } from '../../../common/memory/live.ts'
import { PassagePreview } from '../../answers/PassagePreview.tsx'
import { dotted, passageCitation } from '../../answers/passage-preview.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { Spinner } from '../../kit/Spinner.tsx'
import { useShortDate } from '../../memory/display/Links.tsx'
import { MemorySection, MutedNote } from '../../memory/display/Sections.tsx'
import { shownName } from '../../speakers/shown-name.ts'
import { useTranslate } from '../../texts/language.tsx'
import { shownTitle } from '../../texts/shown-title.ts'
import styles from './LiveContextPane.module.css'
import { LiveProjectLine } from './LiveProjectLine.tsx'
import { ParticipantBrief } from './ParticipantBrief.tsx'
import { useLiveContext } from './use-live-context.ts'

/**
 * With up to this many related passages all are shown and there is no toggle; a fifth one brings
 * the button.
 */
const FIRST_PASSAGES = 4

/** What the memory knows about the people and the project of a running meeting. */
export function LiveContextPane({ meetingId }: { meetingId: string | null }) {
  const t = useTranslate()
  const { bundle, loading, unavailable, participantsKey, refresh } = useLiveContext(meetingId)

  function content() {
    // A failed request matters here only while there is no briefing; an older one is kept on
    // screen.
    if (unavailable && !bundle) return <MutedNote>{t('memory.live.unavailable')}</MutedNote>
    // The key is empty when no speaker is linked to an entry in the memory. A briefing that still
    // has participants is shown even then, but one without them gives way to this note, whatever
    // else it holds.
    if (!participantsKey && !bundle?.participants.length)
      return <MutedNote>{t('memory.live.empty')}</MutedNote>
    // Somebody is linked by now, but the first answer hasn't come.
    return bundle ? <Briefing briefing={bundle} /> : <MutedNote>{t('memory.common.loading')}</MutedNote>
  }
  // The refresh button calls refresh through an arrow function, because its first parameter is the
  // depth and would otherwise receive the click event. It is disabled during a request and without
  // a meeting, where refresh would return at once.
  return (
    <section className={styles.pane} aria-label={t('memory.live.tab')}>
      <header>
        <h2>{t('memory.live.tab')}</h2>
        {loading && (
          <p role="status" className={layout.meta}>
            <Spinner size={14} />
            {t('memory.live.updating')}
          </p>
        )}
        <IconButton
          icon={RefreshCw}
          label={t('memory.common.retry')}
          className={layout.end}
          disabled={!meetingId || loading}
          onClick={() => void refresh()}
        />
      </header>
      {content()}
    </section>
  )
}

function Briefing({ briefing }: { briefing: MeetingBriefing }) {
  const t = useTranslate()
  const { meetingId, ambiguousNames, participants, relatedHistory } = briefing
  // The project line is drawn even without a guess, as it has a text for that case; the other
  // parts appear only when their lists have entries.
  return (
    <div className={layout.stack}>
      <LiveProjectLine briefing={briefing} meetingId={meetingId} />
      {ambiguousNames.length > 0 && (
        <div className={styles.ambiguous}>
          {ambiguousNames.map(({ name, candidates }) => (
            <p key={name}>
              <strong>{t('memory.live.ambiguous', { name })}</strong>{' '}
              {dotted(...candidates.map(each => each.name))}
            </p>
          ))}
        </div>
      )}
      {participants.map(brief => (
        <ParticipantBrief key={brief.speakerId} brief={brief} />
      ))}
      {relatedHistory.length > 0 && <RelatedPassages passages={relatedHistory} />}
    </div>
  )
}

function RelatedPassages({ passages }: { passages: HistoryPassage[] }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  const [showAll, setShowAll] = useState(false)
  // This keeps the passage itself and not its key, so an open preview doesn't change when a
  // refresh brings another list.
  const [preview, setPreview] = useState<HistoryPassage | null>(null)
  const toggle = passages.length > FIRST_PASSAGES && (
    <Button variant="ghost" size="xs" onClick={() => setShowAll(!showAll)}>
      {t(showAll ? 'memory.live.showLess' : 'memory.live.showMore')}
    </Button>
  )
  // An undefined end makes slice take the whole list; with seven passages it shows four at first
  // and seven after the toggle.
  return (
    <MemorySection title={t('memory.live.related')} action={toggle}>
      {passages.slice(0, showAll ? undefined : FIRST_PASSAGES).map(passage => (
        <div key={passage.key}>
          <Chip onClick={() => setPreview(passage)}>
            {dotted(passage.key, shownTitle(passage.meetingTitle), shortDate(passage.meetingDate))}
          </Chip>
          <p className={styles.passage}>{shownName(passage.text)}</p>
        </div>
      ))}
      {preview && <PassagePreview source={passageCitation(preview)} onClose={() => setPreview(null)} />}
    </MemorySection>
  )
}
