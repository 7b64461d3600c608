/*
 * Binds the settings and the gateway into a function that asks one question about a meeting. The
 * model name is read at each question, so a changed setting takes effect with the next one.
 */
import type { SettingsStore } from '../settings/settings-store.ts'
import { type LlmGateway, relayHeaders } from './llm-gateway.ts'
import { askAboutMeeting, type MeetingRequest } from './meeting-request.ts'

/** Asks the user's chat model for one whole answer. `background` lets the relay serve it from its cheaper tier. */
export type AskChatModel = (
  request: Omit<MeetingRequest, 'model'>,
  options?: { background?: boolean; mayBeEmpty?: boolean },
) => Promise<string>

export function chatModelName(settings: Pick<SettingsStore, 'get'>, gateway: LlmGateway): string {
  // `||` makes an empty setting fall back too, where `??` would send an empty model name.
  return settings.get('chatLlmModel') || gateway.endpoints.modelChat
}

export function chatModel(settings: Pick<SettingsStore, 'get'>, gateway: LlmGateway): AskChatModel {
  return async (request, { background, mayBeEmpty } = {}) => {
    const endpoint = await gateway.resolveLlmEndpoint()
    const headers = background ? relayHeaders(endpoint, 'background', 'background') : {}
    return askAboutMeeting(
      gateway,
      endpoint,
      { ...request, model: chatModelName(settings, gateway) },
      { headers, mayBeEmpty },
    )
  }
}
