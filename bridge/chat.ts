import type { HistoryPassage } from '../common/answers/citations.ts'
import type { ChatMessage } from '../common/meeting.ts'
import type { ChatAskRequest, MeetingChatContext } from '../common/meeting-chat.ts'
import type { LookupRequest, LookupUpdate } from '../common/memory/lookup.ts'
import { listener, request } from './contract.ts'

/** The chat about one meeting. */
export const chat = {
  /**
   * Returns the whole answer, or an empty text when the question became a research task. Failure codes: "cancelled",
   * "busy" (the model service) and "rate-limited" (research).
   */
  ask: request<[request: ChatAskRequest], string>(),
  cancel: request<[requestId: string], boolean>(),
  onDelta: listener<{ requestId: string; delta: string }>(),
  /** Comes before the answer that cites them. */
  onHistoryPassages: listener<{ requestId: string; meetingId: string; passages: HistoryPassage[] }>(),
  load: request<[meetingId: string], ChatMessage[]>(),
  /** `read` is what the page last read or saved, so that what came from elsewhere since isn't lost. */
  save: request<[meetingId: string, messages: ChatMessage[], read?: ChatMessage[]]>(),
  suggest: request<[context: MeetingChatContext], string[], [{ context: MeetingChatContext }]>(
    undefined,
    context => [{ context }],
  ),
  /** Returns the lookup's id. */
  lookupStart: request<[request: LookupRequest], string>(),
  lookupCancel: request<[lookupId: string], boolean>(),
  onLookup: listener<LookupUpdate>(),
}
