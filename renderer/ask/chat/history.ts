import type { ChatConversation, ChatSummary } from '../../../common/home-chat.ts'
import type { ChatMessage } from '../../../common/meeting.ts'
import { dataForAccount } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { setQueryData, useBridgeQuery } from '../../bridge/query.ts'

const LIST_KEY = ['chats', 'list'] as const

/** The saved conversations, newest change first. */
export function useConversationList(): ChatSummary[] {
  return (
    useBridgeQuery(LIST_KEY, ({ chats }) => chats.list(), {
      refetchOn: ({ memory }, refetch) => [memory.onChanged(refetch)],
    }).data ?? []
  )
}

export async function saveConversation(conversation: ChatConversation, read: ChatMessage[]): Promise<void> {
  const list = await dataForAccount(bridge()?.chats.save(conversation, read))
  if (list) setQueryData(LIST_KEY, list)
}

export async function deleteConversation(id: string): Promise<boolean> {
  const list = await dataForAccount(bridge()?.chats.delete(id))
  if (list) setQueryData(LIST_KEY, list)
  return list !== null
}
