/*
 * Turns a question about a meeting into a streamed model request, and separately asks for short
 * suggestions of what to say next. A question goes through the endpoint lookup and the prompt
 * builder to the gateway. The request id, the purpose and whether the meeting is live decide the
 * task name, the relay tier and the reasoning effort.
 */
import type { LlmTask } from '../../common/language-model/llm-task.ts'
import type { ChatAskRequest, MeetingChatContext } from '../../common/meeting-chat.ts'
import { askModel } from '../ai/llm-answer.ts'
import { type LlmGateway, relayHeaders } from '../ai/llm-gateway.ts'
import { chatModel, chatModelName, MEETING_REQUEST_TITLE } from '../ai/meeting-request.ts'
import { CancellableRequests } from '../basics/cancellable-requests.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { annotateAskedAt, meetingChatMessages } from './chat-prompt.ts'
import { parseSuggestions, suggestNextPrompt } from './suggestions.ts'

/**
 * Used when a request names no limit, or zero. A named limit is held between 1 and
 * `CHAT_MAX_TOKENS`: 20000 becomes 8000, and -5 becomes 1.
 */
const CHAT_DEFAULT_MAX_TOKENS = 1600
const CHAT_MAX_TOKENS = 8000
export const HISTORY_TURNS = 24

interface MeetingChatClientDeps {
  gateway: LlmGateway
  settings: Pick<SettingsStore, 'get'>
}

/**
 * The prefix of the id comes first, so notes keep their own task even while the meeting is live.
 */
export function chatTaskName({ requestId, context }: ChatAskRequest): LlmTask {
  if (requestId.startsWith('notes-')) return 'notes'
  return context.live ? 'live_chat' : 'meeting_chat'
}

/**
 * Notes count as background work whatever purpose the request gives.
 */
export function isBackgroundRequest(request: ChatAskRequest): boolean {
  return chatTaskName(request) === 'notes' || request.purpose === 'background'
}

/** Asks the model about one meeting. Several answers may stream at once, each under its own request id. */
export class MeetingChatClient extends CancellableRequests {
  readonly #deps: MeetingChatClientDeps

  constructor(deps: MeetingChatClientDeps) {
    super()
    this.#deps = deps
  }

  /** Returns the whole answer; fails with an "AbortError" when it is cancelled. */
  askStream(request: ChatAskRequest, onDelta: (text: string) => void, memoryBlock = '', cacheBlock1 = false) {
    // The signal goes to the endpoint lookup as well as to the request, so cancelling takes effect
    // in either step.
    return this.cancellable(request.requestId, async signal => {
      const { gateway, settings } = this.#deps
      const { context, question, purpose = 'interactive', maxTokens } = request
      const endpoint = await gateway.resolveLlmEndpoint(signal)
      // The tier follows the purpose alone, unlike `isBackgroundRequest`: notes asked with the
      // default purpose go out as live.
      const tier = purpose === 'background' ? 'background' : 'live'
      // Blank turns are dropped before the cut, so they don't use up places among the last 24.
      const turns = request.messages
        .filter(({ role, content }) => (role === 'user' || role === 'assistant') && content.trim())
        .slice(-HISTORY_TURNS)
      const options = {
        notes: isBackgroundRequest(request),
        viaRelay: !endpoint.byo,
        memoryBlock,
        cacheBlock1,
      }
      const post = {
        ...endpoint,
        task: chatTaskName(request),
        title: MEETING_REQUEST_TITLE,
        headers: relayHeaders(endpoint, tier),
        signal,
        body: {
          model: chatModelName(settings, gateway),
          stream: true,
          provider: { sort: 'throughput' },
          reasoning: { effort: context.live ? 'low' : 'high' },
          messages: meetingChatMessages(context, question, annotateAskedAt(turns, context), options),
          max_tokens: Math.min(Math.max(1, maxTokens || CHAT_DEFAULT_MAX_TOKENS), CHAT_MAX_TOKENS),
          temperature: 0.3,
        },
      }
      return (await askModel(gateway, post, { onDelta })).text
    })
  }

  /** What the user could say next. Suggestions are a nicety, so a failure just gives none. */
  suggest(context: MeetingChatContext): Promise<string[]> {
    const ask = chatModel(this.#deps.settings, this.#deps.gateway)
    // The second handler covers a failed request only. An error thrown by `parseSuggestions` would
    // still reject, so that function has to cope with any reply itself.
    return ask(
      {
        task: 'chips',
        system: suggestNextPrompt(context),
        user: 'Suggest what I could say or ask next.',
        provider: { sort: 'throughput' },
        reasoning: { effort: 'low' },
        max_tokens: 300,
        temperature: 0.5,
      },
      { background: true },
    ).then(parseSuggestions, () => [])
  }
}
