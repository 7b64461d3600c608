/*
 * Loads, saves and watches the stored copy of a chat. Meeting chats and home chats go through
 * different bridge calls, and `kind` picks between them. A save also hands over the messages as
 * last read, which lets changes from elsewhere be told apart from the chat's own.
 */
import type { IpcResult } from '../../bridge/contract.ts'
import type { ChatMessage } from '../../common/meeting.ts'
import { accountGuard, dataForAccount } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { setQueryData } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import type { ResearchOrigin } from '../memory/client/research-origins.ts'

export const CHAT_LIST_KEY = ['chats', 'list'] as const

/** Null when it is gone or can't be read. */
export async function loadChat(chat: ResearchOrigin): Promise<ChatMessage[] | null> {
  if (chat.kind === 'meeting') return dataForAccount(bridge()?.chat.load(chat.meetingId))
  return (await dataForAccount(bridge()?.chats.get(chat.convId)))?.messages ?? null
}

/** Messages that came from elsewhere since the chat was `read` stay. */
export async function saveChat(
  chat: ResearchOrigin,
  messages: ChatMessage[],
  read: ChatMessage[],
): Promise<IpcResult<unknown>> {
  if (chat.kind === 'meeting') return resultOf(bridge()?.chat.save(chat.meetingId, messages, read))
  // Taken before the save, so that a list arriving after a change of account doesn't end up in the
  // new account's cache.
  const isSameAccount = accountGuard()
  const now = new Date().toISOString()
  const conversation = { id: chat.convId, title: '', messages, createdAt: now, updatedAt: now }
  const result = await resultOf(bridge()?.chats.save(conversation, read))
  if (result.success && isSameAccount()) setQueryData(CHAT_LIST_KEY, result.data)
  return result
}

/** Calls back when another device may have changed the chat. */
export function onStoredChange(chat: ResearchOrigin, reload: () => void): (() => void) | undefined {
  // Any change of the memory reloads a home chat, while a meeting's chat reloads only if its id is
  // among the updated ones. The result unsubscribes.
  if (chat.kind === 'home') return bridge()?.memory.onChanged(reload)
  return bridge()?.sync.onUpdated(({ ids }) => {
    if (ids.includes(chat.meetingId)) reload()
  })
}
