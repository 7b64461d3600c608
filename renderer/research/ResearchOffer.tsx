import { Telescope } from 'lucide-react'
import { useState } from 'react'
import type { ResearchTask } from '../../common/memory/research.ts'
import { Chip } from '../kit/Chip.tsx'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useTranslate } from '../texts/language.tsx'

interface ResearchOfferProps {
  requestId: string
  question: string
  live: boolean
  meetingId: string
  getContext: () => { title: string; date: string }
  onStarted: (task: ResearchTask) => void
}

/** Under an answer of the meeting chat whose question deserves a search of all meetings. */
export function ResearchOffer({
  requestId,
  question,
  live,
  meetingId,
  getContext,
  onStarted,
}: ResearchOfferProps) {
  const t = useTranslate()
  const [starting, setStarting] = useState(false)

  async function start() {
    const { startResearch, recordDispatch } = useMemoryStore.getState()
    const { title, date } = getContext()
    setStarting(true)
    const task = await startResearch({
      question,
      origin: live ? 'live_chat' : 'meeting_chat',
      originMeetingId: meetingId,
      originMeetingTitle: title || null,
      originMeetingDate: date || null,
      originRequestId: requestId,
    })
    setStarting(false)
    if (!task) return
    // an update may have overtaken the response
    recordDispatch({ requestId, task: useMemoryStore.getState().tasks[task.id] ?? task })
    onStarted(task)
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
