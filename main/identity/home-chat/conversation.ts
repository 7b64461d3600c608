import type { VaultAskRequest } from '../../../common/home-chat.ts'
import type { ChatMessage } from '../../../common/meeting.ts'

export const HISTORY_LENGTH = 16

/** The last turns that say something, without what the page keeps on them. */
export function lastTurns(messages: readonly ChatMessage[], count: number): ChatMessage[] {
  return messages
    .filter(({ role, content }) => (role === 'user' || role === 'assistant') && content?.trim())
    .slice(-count)
    .map(({ role, content }) => ({ role, content }))
}

/** What is searched for: a follow-up question alone often names nothing. */
export function queryText({ messages, question }: VaultAskRequest): string {
  const earlier = lastTurns(
    messages.filter(({ role }) => role === 'user'),
    2,
  )
  return [...earlier.map(({ content }) => content), question].join('\n')
}

/** Requests carry no conversation id; the first question stands for it. */
export function conversationKey({ messages, question }: VaultAskRequest): string {
  return (
    messages.find(({ role, content }) => role === 'user' && content?.trim())?.content ?? question
  ).slice(0, 500)
}
