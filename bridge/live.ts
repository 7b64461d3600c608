import { request, send } from './contract.ts'

/** What people who follow a running meeting elsewhere know of it. */
export interface LiveContext {
  inPerson?: boolean
  speakers?: Array<{ id: number; label: string }>
}

export interface LiveStatus {
  signedIn: boolean
  /** The account's setting, which the backend keeps. */
  enabled: boolean
  state: 'signed-out' | 'paused' | 'on' | 'off'
}

export const live = {
  setContext: send<[meetingId: string, context: LiveContext]>('live:context'),
  stop: send<[meetingId: string | null]>(),
  status: request<[], LiveStatus>(),
}
