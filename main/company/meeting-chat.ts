/*
 * Answers a question about a company meeting: the input is checked, the meeting fetched and turned
 * into a chat context, and the reply streamed. Pieces go to the main window as events while the
 * whole text becomes the result. The request id links those events, the running work and a later
 * cancel.
 */
import { recentMessages } from '../../common/company/chat-events.ts'
import { type CompanyResult, failed, succeeded } from '../../common/company/errors.ts'
import { isUuid } from '../../common/company/ids.ts'
import type { CompanyMeeting } from '../../common/company/meetings.ts'
import { text } from '../../common/company/readers.ts'
import type { ChatAskRequest, MeetingChatContext } from '../../common/meeting-chat.ts'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { LlmReplyError } from '../ai/llm-gateway.ts'
import { isAbort } from '../basics/in-background.ts'
import type { Push } from '../basics/push.ts'
import { requestIdOf } from './arguments.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'

/**
 * A longer question is cut to this many UTF-16 units, not refused.
 */
const MAX_QUESTION_LENGTH = 4000
const MAX_EARLIER_MESSAGES = 12

/**
 * The code below relies on `cancel` aborting the signal that `cancellable` gave to the work with
 * the same id.
 */
export interface MeetingChat {
  cancellable: <T>(requestId: string, work: (signal: AbortSignal) => Promise<T>) => Promise<T>
  askStream: (request: ChatAskRequest, onDelta: (text: string) => void) => Promise<string>
  cancel: (requestId: string) => unknown
}

export function companyMeetingTranscript(meeting: CompanyMeeting): MeetingChatContext {
  // `toSorted` and the spread leave the given meeting untouched, which matters because
  // `meetingForChat` may hand out its cached object.
  const lines = meeting.lines
    .toSorted((a, b) => a.line - b.line)
    .map(line => ({ ...line, speaker: line.speaker.trim() || '?' }))
  // A speaker's id is the index of its first appearance. Speakers `A`, blank, `A` give the labels
  // `A` and `?`, so the utterances carry the ids 0, 1, 0, and the blank one is shown as
  // `defaultSpeakerLabel(1)`.
  const labels = [...new Set(lines.map(({ speaker }) => speaker))]
  return {
    title: meeting.title,
    date: meeting.date,
    duration_seconds: meeting.durationSeconds,
    speakers: labels.map((label, id) => ({ id, label: label === '?' ? defaultSpeakerLabel(id) : label })),
    utterances: lines.map(({ speaker, text, start }) => ({
      speaker_id: labels.indexOf(speaker),
      text,
      start,
    })),
    summary: meeting.summary,
    live: false,
  }
}

/** Questions about one company meeting are answered like those about a meeting of one's own. */
export function meetingChatOperations(
  { scope }: CompanyContext,
  meetingForChat: (meetingId: string) => Promise<CompanyResult<CompanyMeeting>>,
  chat: MeetingChat,
  push: Push,
) {
  return {
    meetingChatStart: async (givenId, meetingId, givenQuestion, earlier) => {
      const requestId = requestIdOf(givenId)
      const question = text(givenQuestion).trim().slice(0, MAX_QUESTION_LENGTH)
      if (!requestId || !question || !isUuid(meetingId)) return failed('invalid_question', 400)
      const cancel = () => chat.cancel(requestId)
      // Ends the question when the account's scope ends. It is removed in `finally`, or the
      // account's signal would gather one listener per question.
      scope.signal.addEventListener('abort', cancel)
      try {
        return await chat.cancellable(requestId, async signal => {
          const meeting = await meetingForChat(meetingId)
          // The fetch isn't given the signal, so a cancel during it takes effect here, before the
          // model is asked.
          signal.throwIfAborted()
          if (!meeting.ok) return meeting
          const messages = recentMessages(earlier, MAX_EARLIER_MESSAGES)
          const request = { requestId, question, messages, context: companyMeetingTranscript(meeting.data) }
          return succeeded(
            await chat.askStream(request, delta => push('company:meetingChatEvent', { requestId, delta })),
          )
        })
      } catch (error) {
        // Must come first, or a cancelled question would be reported as `llm_unavailable`, like
        // any other error that isn't a 402 or 429 reply.
        if (isAbort(error)) return failed('cancelled')
        return failed(
          error instanceof LlmReplyError && [402, 429].includes(error.status)
            ? 'rate_limited'
            : 'llm_unavailable',
        )
      } finally {
        scope.signal.removeEventListener('abort', cancel)
      }
    },
    meetingChatCancel: requestId => void chat.cancel(requestIdOf(requestId)),
  } satisfies CompanyOperations
}
