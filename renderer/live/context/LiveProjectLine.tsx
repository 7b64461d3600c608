/*
 * Settles which project to show from the user's pin, the project the briefing calls active and its
 * list of guesses. The result is one name, a question with choices, or a text that there is none.
 * A click stores the pin for this meeting in the memory store, where useLiveContext sees it and
 * requests a new briefing.
 */
import { Pin } from 'lucide-react'
import type { MeetingBriefing } from '../../../common/memory/live.ts'
import { dotted } from '../../answers/passage-preview.ts'
import { Chip } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { needsProjectChooser } from '../../memory/display/live-context.ts'
import { SectionLabel } from '../../memory/display/Sections.tsx'
import { useMemoryStore } from '../../memory/memory-store.ts'
import { useTranslate } from '../../texts/language.tsx'

const MAX_CHOICES = 4

/** The project that the meeting seems to be about, which the user can pin or, when it is unclear, choose. */
export function LiveProjectLine({ briefing, meetingId }: { briefing: MeetingBriefing; meetingId: string }) {
  const t = useTranslate()
  const pinned = useMemoryStore(store => store.pinnedProjects[meetingId])
  const pin = (projectId: string | null) => useMemoryStore.getState().setPinnedProject(meetingId, projectId)
  const guesses = briefing.projectGuesses
  // The pin goes before the briefing's own choice, which counts again once the pin is null.
  const chosen = pinned ?? briefing.activeProjectId
  const unclear = needsProjectChooser(guesses, chosen)
  // Without a choice the first guess is taken; with one, only the guess of that id. For guesses A
  // and B, a pin on B shows B, while no pin and no active project show A, unless the chooser is
  // needed.
  const shown = unclear ? undefined : guesses.find(({ projectId }) => !chosen || projectId === chosen)
  return (
    <div className={layout.wrap}>
      <SectionLabel>{t('memory.live.project')}</SectionLabel>
      <span className={layout.strong}>
        {shown?.name ?? t(unclear ? 'memory.live.whichProject' : 'memory.live.noProject')}
      </span>
      {shown && (
        <Chip
          icon={Pin}
          tone={pinned ? 'accent' : undefined}
          title={t(pinned ? 'memory.live.unpin' : 'memory.live.pin')}
          onClick={() => pin(pinned ? null : shown.projectId)}
        >
          {t(pinned ? 'memory.live.pinned' : 'memory.live.pin')}
        </Chip>
      )}
      {unclear &&
        guesses.slice(0, MAX_CHOICES).map(({ projectId, name, reasons }) => (
          <Chip key={projectId} title={dotted(...reasons)} onClick={() => pin(projectId)}>
            {name}
          </Chip>
        ))}
    </div>
  )
}
