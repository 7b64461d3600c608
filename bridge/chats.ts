import type { ChatConversation, ChatSummary } from '../common/home-chat.ts'
import type { ChatMessage } from '../common/meeting.ts'
import { request } from './contract.ts'

/** The home chat's conversations. Lists come newest change first. */
export const chats = {
  list: request<[], ChatSummary[]>(),
  get: request<[id: string], ChatConversation | null>(),
  /** With what the page last read of it, messages that came from another device since are kept. */
  save: request<[conversation: ChatConversation, read?: ChatMessage[]], ChatSummary[]>(),
  delete: request<[id: string], ChatSummary[]>(),
}
