import type { ChatConversation, ChatSummary } from '../common/home-chat.ts'
import { request } from './contract.ts'

/** The home chat's conversations. Lists come newest change first. */
export const chats = {
  list: request<[], ChatSummary[]>(),
  get: request<[id: string], ChatConversation | null>(),
  save: request<[conversation: ChatConversation], ChatSummary[]>(),
  delete: request<[id: string], ChatSummary[]>(),
}
