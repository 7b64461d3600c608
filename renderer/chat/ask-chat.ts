import { needsLookup, takeLookupMarker } from '../../common/answers/lookup-marker.ts'
import type { ChatMessage } from '../../common/meeting.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { dataOf, RequestError, resultOf } from '../bridge/result.ts'
import { rememberResearchOrigin } from '../memory/client/research-origins.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { waitForDispatch } from '../memory/research-tasks.ts'
import { historyForModel, isKeptMessage, researchPlaceholder } from '../research/chat-messages.ts'
import { thrownReason } from '../texts/refusal.ts'
import { translateNow } from '../texts/translate.ts'
import { type Conversation, entryOf } from './conversations.ts'
import { startChatLookup } from './lookups.ts'

const FORCED_DISPATCH_MS = 3000

/** Sends a question and stores the exchange. Returns whether it became a research task. */
export async function askChat(
  conversation: Conversation,
  text: string,
  context: MeetingChatContext,
  forceResearch = false,
): Promise<boolean> {
  const question = text.trim()
  if (!question || conversation.state.currentRequestId) return false
  const requestId = crypto.randomUUID()
  const stamp = context.live ? { at: context.duration_seconds } : {}
  const asked = entryOf({ role: 'user', content: question, ...stamp })
  const answer = { ...entryOf({ role: 'assistant', content: '', ...stamp }), requestId }

  const store = (message?: ChatMessage, offer?: string) => {
    if (message) conversation.updateEntry(answer.id, () => ({ message, offer }))
    return conversation.edit(entries => entries.filter(entry => isKeptMessage(entry.message)))
  }

  const release = conversation.hold()
  const unsubscribe = listenToAnswer(conversation, requestId, answer.id)
  conversation.set({ currentRequestId: requestId, input: '', error: null })
  try {
    await conversation.load()
    const kept = conversation.state.entries.filter(({ message }) => isKeptMessage(message))
    conversation.set({ entries: [...kept, asked, answer] })
    const messages = historyForModel(kept.map(({ message }) => message))
    const request = { requestId, question, messages, context, allowResearch: true }
    const received = await dataOf(bridge()?.chat.ask(forceResearch ? { ...request, forceResearch } : request))

    if (!received) {
      const taskId = await waitForDispatch(requestId, forceResearch ? FORCED_DISPATCH_MS : undefined)
      if (!taskId) throw new RequestError({})
      rememberResearchOrigin(taskId, { kind: 'meeting', meetingId: conversation.meetingId })
      void store(researchPlaceholder(taskId, stamp))
      return true
    }
    const content = takeLookupMarker(received).text
    const wantsLookup = needsLookup(question, received)
    // an answer that is nothing but the marker still needs a place for the lookup's status
    const shown = content || (wantsLookup ? translateNow('chat.lookupRunning') : '')
    void store({ ...answer.message, content: shown }, useMemoryStore.getState().suggestions[requestId])
    if (wantsLookup)
      void startChatLookup(conversation, answer.id, { requestId, question, instantAnswer: content }, context)
  } catch (error) {
    if (error instanceof RequestError && error.code === 'cancelled') {
      conversation.updateEntry(answer.id, ({ message }) => ({
        message: { ...message, content: takeLookupMarker(message.content).text },
      }))
      void store()
    } else {
      conversation.set({
        entries: conversation.state.entries.filter(({ id }) => id !== asked.id && id !== answer.id),
        input: conversation.state.input || question,
        error: failureText(error),
      })
    }
  } finally {
    unsubscribe()
    conversation.set({ currentRequestId: null })
    release()
  }
  return false
}

export function stopAnswer({ state: { currentRequestId } }: Conversation): void {
  if (currentRequestId) void resultOf(bridge()?.chat.cancel(currentRequestId))
}

function listenToAnswer(conversation: Conversation, requestId: string, entryId: string): () => void {
  const chat = bridge()?.chat
  const subscriptions = [
    chat?.onDelta(event => {
      if (event.requestId !== requestId) return
      conversation.updateEntry(entryId, ({ message }) => ({
        message: { ...message, content: message.content + event.delta },
      }))
    }),
    chat?.onHistoryPassages(event => {
      if (event.requestId !== requestId) return
      useMemoryStore.getState().addHistoryPassages(event.meetingId, event.passages, requestId)
    }),
  ]
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe?.()
  }
}

function failureText(failure: unknown): string {
  const code = failure instanceof RequestError ? failure.code : undefined
  if (code === 'busy') return translateNow('chat.busyInline')
  if (code === 'rate-limited') return translateNow('memory.research.rateLimited')
  return thrownReason(failure) || translateNow('chat.somethingWrong')
}
