import type { VaultOp } from './identity/vault-op.ts'
import type { ChatMessage } from './meeting.ts'
import type { HomeAnswerExtras } from './memory/answer-extras.ts'

/** A conversation of the home chat. Fields that the page adds, here or on a message, are stored with it. */
export interface ChatConversation {
  id: string
  /** Left blank, it is made from the first question. */
  title: string
  createdAt: string
  updatedAt: string
  messages: ChatMessage[]
}

export interface ChatSummary extends Omit<ChatConversation, 'messages'> {
  messageCount: number
}

export interface VaultAskRequest {
  requestId: string
  question: string
  /** The earlier turns of the conversation. */
  messages: ChatMessage[]
  /** The answer may suggest a research task. */
  allowResearch?: boolean
  /** Starts a research task instead of answering. */
  forceResearch?: boolean
}

/** The extras are missing while the memory database isn't ready. */
export interface HomeAnswer extends Partial<HomeAnswerExtras> {
  display: string
  appliedOps: number
  /** What the user's own statements changed in the contacts. */
  changes: string[]
  /** The operations behind `changes`, and those that the message gave no grounds for. */
  savedOps: VaultOp[]
  refusedOps: VaultOp[]
}
