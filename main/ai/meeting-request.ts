import { askModel } from './llm-answer.ts'
import type { LlmEndpoint, LlmGateway } from './llm-gateway.ts'

/** The sender's name of everything that the application asks about a meeting. */
export const MEETING_REQUEST_TITLE = 'Pellwyn Meeting Transcription'

export interface MeetingRequest {
  system: string
  user: string
  model: string
  max_tokens: number
  temperature?: number
  reasoning?: { effort?: 'low' | 'medium' | 'high'; enabled?: false; exclude?: true }
  provider?: { sort: 'throughput' }
}

/** One whole answer about a meeting. These calls leave no usage record. */
export async function askAboutMeeting(
  gateway: LlmGateway,
  { url, token }: LlmEndpoint,
  { system, user, ...options }: MeetingRequest,
  { headers, mayBeEmpty }: { headers?: Record<string, string>; mayBeEmpty?: boolean } = {},
): Promise<string> {
  const messages = [
    { role: 'system', content: system },
    { role: 'user', content: user },
  ]
  const body = { ...options, stream: false, messages }
  const post = { url, token, title: MEETING_REQUEST_TITLE, headers, body }
  return (await askModel(gateway, post, { mayBeEmpty })).text
}
