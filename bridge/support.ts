/*
 * Submits a user's request of one of four kinds; the ticket id may come back null.
 */
import { request } from './contract.ts'

export interface SupportRequest {
  kind: 'question' | 'bug' | 'feature' | 'other'
  subject?: string
  message: string
  replyEmail?: string
}

export const support = {
  submit: request<[SupportRequest], { ticketId: string | null }>(),
}
