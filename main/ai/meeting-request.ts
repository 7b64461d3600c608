/*
 * Puts one question about a meeting to a language model and returns the whole answer as text.
 * `askAboutMeeting` takes the model from its caller; `chatModel` wraps it and fills in the chosen
 * one, read afresh for each question.
 */
import type { LlmTask } from '../../common/language-model/llm-task.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { askModel } from './llm-answer.ts'
import { type LlmGateway, relayHeaders } from './llm-gateway.ts'

/** The sender's name of everything that the application asks about a meeting. */
export const MEETING_REQUEST_TITLE = 'Pellwyn Meeting Transcription'

export interface MeetingRequest {
  task: LlmTask
  system: string
  user: string
  model: string
  max_tokens: number
  temperature?: number
  reasoning?: { effort?: 'low' | 'medium' | 'high'; enabled?: false; exclude?: true }
  provider?: { sort: 'throughput' }
}

interface AskOptions {
  /** Lets the relay serve it from its cheaper tier. */
  background?: boolean
  mayBeEmpty?: boolean
  title?: string
}

/** One whole answer about a meeting. */
export async function askAboutMeeting(
  gateway: LlmGateway,
  { task, system, user, ...options }: MeetingRequest,
  { background, mayBeEmpty, title = MEETING_REQUEST_TITLE }: AskOptions = {},
): Promise<string> {
  const endpoint = await gateway.resolveLlmEndpoint()
  // With an own key `relayHeaders` gives an empty object, so `background` changes nothing there.
  const headers = background ? relayHeaders(endpoint, 'background') : {}
  const messages = [
    { role: 'system', content: system },
    { role: 'user', content: user },
  ]
  // `options` is all that remains of the request, such as `model`, `max_tokens` and `temperature`,
  // and goes into the body as it is. A field added to `MeetingRequest` is therefore sent to the
  // service unless it is taken out above.
  const post = { ...endpoint, task, title, headers, body: { ...options, stream: false, messages } }
  return (await askModel(gateway, post, { mayBeEmpty })).text
}

export type AskChatModel = (request: Omit<MeetingRequest, 'model'>, options?: AskOptions) => Promise<string>

export function chatModelName(settings: Pick<SettingsStore, 'get'>, gateway: LlmGateway): string {
  return settings.get('chatLlmModel') || gateway.endpoints.modelChat
}

/** Asks the model that the user chose for chats. */
export function chatModel(settings: Pick<SettingsStore, 'get'>, gateway: LlmGateway): AskChatModel {
  return (request, options) =>
    askAboutMeeting(gateway, { ...request, model: chatModelName(settings, gateway) }, options)
}
