/*
 * Connects the meeting chat to the request handlers of the main process. A question first goes to
 * the memory, which may turn it into a research task or supply a block about earlier meetings;
 * otherwise the contacts add what they know about the people involved. The answer is streamed to
 * the window in pieces and finally returned whole, with its history citations normalized. The
 * account signal seen last is kept between calls, so that a change of account cancels the running
 * requests.
 */
import { normalizeHistoryCitations } from '../../common/answers/citations.ts'
import {
  type ChatAskRequest,
  linkedParticipantIds,
  type MeetingChatContext,
  transcriptLines,
} from '../../common/meeting-chat.ts'
import { shouldSuggestResearch } from '../../common/questions/routing.ts'
import { LlmReplyError } from '../ai/llm-gateway.ts'
import { isAbort } from '../basics/in-background.ts'
import type { Push } from '../basics/push.ts'
import { CodedError } from '../basics/requests.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { PeopleContext } from '../identity/people/people-context.ts'
import type { RecordingService } from '../library/recording-service.ts'
import type { MemoryHost } from '../memory/memory-host.ts'
import { mainText } from '../texts/main-text.ts'
import type { Track } from '../usage/track.ts'
import { chatTaskName, isBackgroundRequest, type MeetingChatClient } from './chat-client.ts'
import { NO_MEMORY } from './chat-memory.ts'
import { paragraphs } from './chat-prompt.ts'

const MAX_SUGGESTED_QUESTION_CHARS = 500

interface MeetingChatDeps {
  client: MeetingChatClient
  memoryHost: Pick<MemoryHost, 'get'>
  people: PeopleContext
  recordings: Pick<RecordingService, 'loadChat' | 'saveChat'>
  track: Track
  sendToMainWindow: Push
}

export function createMeetingChatSubsystem(deps: MeetingChatDeps): Subsystem {
  const { client, people, recordings } = deps
  let accountSignal: AbortSignal | undefined
  return {
    registerHandlers: handle =>
      handle('chat', {
        ask: request =>
          client.cancellable(request.requestId, signal => answer(deps, request, signal)).catch(withCode),
        cancel: requestId => client.cancel(requestId),
        suggest: async ({ context }) => client.suggest(await withVaultContext(people, context)),
        load: meetingId => recordings.loadChat(meetingId),
        save: async (meetingId, messages, read) => {
          // read may be left out: null and undefined pass this check like an empty list, but go on
          // to saveChat as they came.
          if (!Array.isArray(messages) || !Array.isArray(read ?? []))
            throw new Error(mainText('errors.invalidRequest'))
          await recordings.saveChat(meetingId, messages, read)
        },
        lookupStart: async request => {
          const open = await openMemory(deps)
          // The memory is checked before the request, so without an open memory even a malformed
          // request gets 'not-ready'.
          if (!open) throw new CodedError('not-ready', 'not-ready')
          if (!request?.question || !request.meetingId) throw new Error(mainText('errors.invalidRequest'))
          return open.startLookup(request)
        },
        lookupCancel: async lookupId => (await openMemory(deps))?.cancelLookup(lookupId) ?? false,
      }),
    followAccount: ({ signal }) => {
      // The same signal may arrive again without effect. Only a different one ends the running
      // requests, so that an answer begun under one account does not go on under the next.
      if (signal !== accountSignal) client.cancelAll()
      accountSignal = signal
    },
    quit: () => client.cancelAll(),
  }
}

/** Null while no memory is open; the chat then answers from the meeting alone. */
async function openMemory({ memoryHost }: MeetingChatDeps) {
  const memory = memoryHost.get()
  return memory && (await import('./memory-context.ts')).chatMemoryAccess(memory)
}

async function answer(deps: MeetingChatDeps, request: ChatAskRequest, signal: AbortSignal): Promise<string> {
  const { client, people, track, sendToMainWindow } = deps
  const { requestId, question, context, activeProjectId } = request
  const { meetingId } = context
  const isBackground = isBackgroundRequest(request)
  // Background requests get no memory, which also keeps them out of the research dispatch and the
  // research suggestion below.
  const memory = isBackground ? null : await openMemory(deps)
  // Opening the memory can take a while, and a request cancelled in the meantime must not go on to
  // start a research task.
  signal.throwIfAborted()

  if (memory && request.forceResearch) {
    const task = memory.startResearch({
      question,
      origin: context.live ? 'live_chat' : 'meeting_chat',
      originMeetingId: meetingId ?? null,
      originMeetingTitle: context.title || null,
      originMeetingDate: context.date || null,
      ...(context.live && { originLines: transcriptLines(context) }),
      originRequestId: requestId,
      ...(activeProjectId && { projectIds: [activeProjectId] }),
    })
    // The requestId ties the task to its question. The empty string returned next is no failure:
    // the work has passed to the research task and no chat text follows.
    sendToMainWindow('chat:researchDispatched', { requestId, task })
    return ''
  }

  // A memory that is absent and one that fails both end in NO_MEMORY, so trouble there does not
  // cost the user the answer.
  const { block, history, cacheBlock1, needed } =
    (await memory?.contextFor(request).catch(() => null)) ?? NO_MEMORY
  // The memory sets needed when it treats the question as one about earlier meetings, and the
  // contacts are then not asked.
  const extended = isBackground || needed ? context : await withVaultContext(people, context, question)
  // Checked again after the waiting above, before passages are sent or the model is called for a
  // cancelled request.
  signal.throwIfAborted()
  // Sent before the stream starts, so that the passages are announced before the first piece of
  // text that may cite them.
  if (meetingId && history.length > 0)
    sendToMainWindow('chat:historyPassages', { requestId, meetingId, passages: history })

  const onDelta = (delta: string) => sendToMainWindow('chat:delta', { requestId, delta })
  const text = await client.askStream({ ...request, context: extended }, onDelta, block, cacheBlock1)
  // Comes after the stream has ended, so an answer that failed or was cancelled brings no
  // suggestion.
  if (memory && request.allowResearch && shouldSuggestResearch(question)) {
    sendToMainWindow('chat:researchSuggested', {
      requestId,
      question: question.slice(0, MAX_SUGGESTED_QUESTION_CHARS),
    })
  }
  if (chatTaskName(request) !== 'notes') track('Chatted with Meeting')
  // The pieces went out as the model wrote them. Only this final text is normalized, against the
  // keys of the passages in history, so it can differ from what was streamed.
  return normalizeHistoryCitations(
    text,
    history.map(({ key }) => key),
  )
}

/** Adds what the contacts know about the people in the meeting and in the question. */
async function withVaultContext(
  people: PeopleContext,
  context: MeetingChatContext,
  question = '',
): Promise<MeetingChatContext> {
  try {
    const known = await people.participantContextFor(context.resolvedParticipants ?? [])
    // The suggest handler passes no question; the lookup of mentioned people is then skipped and
    // paragraphs drops the empty part.
    const mentioned =
      question.trim() && (await people.mentionContextFor(question, linkedParticipantIds(context)))
    return { ...context, participantContext: paragraphs(context.participantContext, known, mentioned) }
  } catch {
    // an answer without background is better than none
    return context
  }
}

/**
 * Turns the failures a caller should tell apart into coded errors: an abort becomes 'cancelled'
 * and status 429, too many requests, becomes 'busy' with its message kept. Anything else is thrown
 * on unchanged.
 */
function withCode(error: unknown): never {
  if (isAbort(error)) throw new CodedError('cancelled', 'cancelled')
  if (error instanceof LlmReplyError && error.status === 429) throw new CodedError('busy', error.message)
  throw error
}
