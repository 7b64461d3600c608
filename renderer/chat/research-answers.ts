import { useEffect } from 'react'
import type { ChatMessage } from '../../common/meeting.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { markChatOpen, rememberResearchOrigin } from '../memory/client/research-origins.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { fillResearchAnswer, markResearchMissing, researchPlaceholder } from '../research/chat-messages.ts'
import { type Conversation, entryOf } from './conversations.ts'

/** While the chat is shown it fills in its own research answers, and the background write-back stands aside. */
export function useResearchAnswers(conversation: Conversation): void {
  const tasks = useMemoryStore(store => store.tasks)
  const settledEntries = conversation.useState(state => (state.currentRequestId ? null : state.entries))
  useEffect(() => markChatOpen({ kind: 'meeting', meetingId: conversation.meetingId }), [conversation])
  useEffect(() => {
    for (const { message } of settledEntries ?? []) {
      const task = message.research && tasks[message.research.taskId]
      if (task) changeMessages(conversation, messages => fillResearchAnswer(messages, task))
    }
  }, [conversation, tasks, settledEntries])
}

export function reportMissingResearch(conversation: Conversation, taskId: string): void {
  changeMessages(conversation, messages => markResearchMissing(messages, taskId))
}

/** The user took up the offer under an answer. */
export function addOfferedResearch(
  conversation: Conversation,
  entryId: string,
  taskId: string,
  context: MeetingChatContext,
): void {
  rememberResearchOrigin(taskId, { kind: 'meeting', meetingId: conversation.meetingId })
  conversation.updateEntry(entryId, () => ({ offer: undefined }))
  const placeholder = researchPlaceholder(taskId, context.live ? { at: context.duration_seconds } : {})
  void conversation.edit(entries => [...entries, entryOf(placeholder)])
}

/** `change` keeps the order and number of messages, or returns null when there is nothing to do. */
function changeMessages(
  conversation: Conversation,
  change: (messages: ChatMessage[]) => ChatMessage[] | null,
): void {
  const changed = change(conversation.state.entries.map(({ message }) => message))
  if (changed)
    void conversation.edit(entries => entries.map((entry, i) => ({ ...entry, message: changed[i]! })))
}
