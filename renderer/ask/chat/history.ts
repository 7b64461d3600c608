/*
 * Reads the list of saved conversations through a shared query and keeps it right after a
 * deletion.
 */
import type { ChatSummary } from '../../../common/home-chat.ts'
import { dataForAccount } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { setQueryData, useBridgeQuery } from '../../bridge/query.ts'
import { CHAT_LIST_KEY } from '../../research/stored-chat.ts'

/** The saved conversations, newest change first. */
export function useConversationList(): ChatSummary[] {
  return (
    useBridgeQuery(CHAT_LIST_KEY, ({ chats }) => chats.list(), {
      refetchOn: ({ memory }, refetch) => [memory.onChanged(refetch)],
    }).data ?? []
  )
}

/**
 * The list that the deletion returns replaces the cached one, without another read. Null leaves
 * the cache alone and gives false.
 */
export async function deleteConversation(id: string): Promise<boolean> {
  const list = await dataForAccount(bridge()?.chats.delete(id))
  if (list) setQueryData(CHAT_LIST_KEY, list)
  return list !== null
}
