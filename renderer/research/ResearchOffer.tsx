import { Telescope } from 'lucide-react'
import { type MeetingChatContext, transcriptLines } from '../../common/meeting-chat.ts'
import type { ResearchStartRequest, ResearchTask } from '../../common/memory/research.ts'
import { useBusy } from '../kit/busy.ts'
import { Chip } from '../kit/Chip.tsx'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useTranslate } from '../texts/language.tsx'

interface ResearchOfferChipProps {
  getRequest: () => ResearchStartRequest
  onStarted: (task: ResearchTask) => void
}

/** Under an answer whose question deserves a search of all meetings. */
export function ResearchOfferChip({ getRequest, onStarted }: ResearchOfferChipProps) {
  const t = useTranslate()
  const [starting, run] = useBusy()
  async function start() {
    const task = await run(useMemoryStore.getState().startResearch(getRequest()))
    // an update may have overtaken the response
    if (task) onStarted(useMemoryStore.getState().tasks[task.id] ?? task)
  }
  return (
    <Chip
      icon={Telescope}
      tone="accent"
      title={t('memory.research.offerHint')}
      disabled={starting}
      onClick={start}
    >
      {t('memory.research.offer')}
    </Chip>
  )
}

interface ResearchOfferProps {
  requestId: string
  question: string
  live: boolean
  meetingId: string
  getContext: () => Pick<MeetingChatContext, 'title' | 'date' | 'speakers' | 'utterances'>
  onStarted: (task: ResearchTask) => void
}

/** The offer in a meeting's chat. */
export function ResearchOffer({
  requestId,
  question,
  live,
  meetingId,
  getContext,
  onStarted,
}: ResearchOfferProps) {
  return (
    <ResearchOfferChip
      getRequest={() => {
        const context = getContext()
        const { title, date } = context
        return {
          question,
          origin: live ? 'live_chat' : 'meeting_chat',
          originMeetingId: meetingId,
          originMeetingTitle: title || null,
          originMeetingDate: date || null,
          ...(live && { originLines: transcriptLines(context) }),
          originRequestId: requestId,
        }
      }}
      onStarted={task => {
        useMemoryStore.getState().recordDispatch({ requestId, task })
        onStarted(task)
      }}
    />
  )
}
