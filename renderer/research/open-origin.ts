/*
 * Leads from a research task back to its chat: the home chat in the vault, the live view while
 * that meeting is being recorded, or otherwise the meeting's review.
 */
import { openHomeChatEvent, requestRestoreHomeChat } from '../memory/client/home-chat-intent.ts'
import type { ResearchOrigin } from '../memory/client/research-origins.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useMeetingStore } from '../store/meeting-store.ts'

/** Goes to the chat that a task came from. */
export function openResearchOrigin(origin: ResearchOrigin): void {
  const { closeDrawer, requestChatOpen } = useMemoryStore.getState()
  const { meetingId, state, currentView, selectedMeetingId, setCurrentView, openMeetingReview } =
    useMeetingStore.getState()
  closeDrawer()
  if (origin.kind === 'home') {
    requestRestoreHomeChat(origin.convId)
    window.dispatchEvent(new CustomEvent(openHomeChatEvent, { detail: origin.convId }))
    setCurrentView('vault')
  } else if (meetingId === origin.meetingId && state === 'recording') {
    setCurrentView('meeting')
  } else {
    requestChatOpen(origin.meetingId)
    // A review that already shows this meeting isn't opened again; the request for its chat is
    // enough.
    if (currentView !== 'review' || selectedMeetingId !== origin.meetingId)
      openMeetingReview(origin.meetingId, currentView)
  }
}
