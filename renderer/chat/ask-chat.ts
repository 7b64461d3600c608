/*
 * Takes a question from the thread to the main process and brings the answer back. The thread
 * opens a request, text and passages stream in under its id, and the final result closes it as an
 * answer, a research task or a failure. An answer is stored with the places it cites, and may set
 * off a lookup that goes on after `askChat` has returned.
 */
import type { HistoryPassage } from '../../common/answers/citations.ts'
import { needsLookup, takeLookupMarker } from '../../common/answers/lookup-marker.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { passageCitation } from '../answers/passage-preview.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { waitForDispatch } from '../memory/research-tasks.ts'
import type { ChatThread } from '../research/chat-thread.ts'
import { failureReason } from '../texts/refusal.ts'
import { translateNow } from '../texts/translate.ts'
import { citedPlaces } from './cited-places.ts'
import { startChatLookup } from './lookups.ts'
import { withShownNames } from './shown-context.ts'

const FORCED_DISPATCH_MS = 3000

/** Sends a question and stores the exchange. Returns whether it became a research task. */
export async function askChat(
  thread: ChatThread,
  question: string,
  context: MeetingChatContext,
  forceResearch: boolean,
): Promise<boolean> {
  const stamp = context.live ? { at: context.duration_seconds } : {}
  const { requestId, messages } = await thread.begin({ role: 'user', content: question, ...stamp })
  let passages: HistoryPassage[] = []
  // Comes after `begin`, since passages are matched with the thread's current request, and before
  // the question is sent, so that no early text is missed.
  const unsubscribe = listenToAnswer(thread, given => {
    passages = given
    // Lets passages be opened while the answer still streams. At the end `citedPlaces` keeps those
    // really cited and adds the transcript lines.
    thread.update(requestId, ({ message }) => ({
      message: { ...message, extras: { citations: given.map(passageCitation) } },
    }))
  })
  const request = {
    requestId,
    question,
    messages,
    context: withShownNames(context),
    allowResearch: true,
  }
  const result = await resultOf(bridge()?.chat.ask(forceResearch ? { ...request, forceResearch } : request))
  unsubscribe()

  // Without `whole`, the text streamed so far is kept, less its marker.
  const answered = (whole?: string, offer?: string) =>
    thread.end(({ message }) => {
      const content = whole ?? takeLookupMarker(message.content).text
      const extras = { citations: citedPlaces(content, context, passages) }
      return { message: { ...message, content, extras }, offer }
    })
  if (!result.success) {
    // A stopped answer is no failure: what had come of it stays.
    if (result.code !== 'cancelled') thread.fail(failureText(result))
    else void answered()
    return false
  }
  const received = result.data
  if (!received) {
    // Success without text means a research task, whose id is waited for. If none comes, the
    // question has failed.
    const taskId = await waitForDispatch(requestId, forceResearch ? FORCED_DISPATCH_MS : undefined)
    if (taskId) void thread.end(() => ({ message: thread.awaitResearch(taskId, stamp) }))
    else thread.fail(failureText({}))
    return taskId !== null
  }
  const content = takeLookupMarker(received).text
  // Asked with the text as received, because `content` has lost the marker.
  const wantsLookup = needsLookup(question, received)
  // an answer that is nothing but the marker still needs a place for the lookup's status
  const shown = content || (wantsLookup ? translateNow('chat.lookupRunning') : '')
  void answered(shown, useMemoryStore.getState().suggestions[requestId])
  thread.say(content)
  if (wantsLookup)
    void startChatLookup(thread, { requestId, question, instantAnswer: content }, context, passages)
  return false
}

/**
 * Only asks for the cancelling; `askChat` ends the thread when its own call comes back.
 */
export function stopAnswer({ state: { requestId } }: ChatThread): void {
  if (requestId) void resultOf(bridge()?.chat.cancel(requestId))
}

/**
 * Without a bridge nothing is subscribed, and the returned function does nothing.
 */
function listenToAnswer(thread: ChatThread, onPassages: (given: HistoryPassage[]) => void): () => void {
  const chat = bridge()?.chat
  const subscriptions = [
    chat?.onDelta(thread.addText),
    chat?.onHistoryPassages(({ requestId, passages }) => {
      if (requestId === thread.state.requestId) onPassages(passages)
    }),
  ]
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe?.()
  }
}

/**
 * The known codes have their own texts; an empty reason falls back to the general one.
 */
function failureText(failure: { code?: string; error?: string }): string {
  if (failure.code === 'busy') return translateNow('chat.busyInline')
  if (failure.code === 'rate-limited') return translateNow('memory.research.rateLimited')
  return failureReason(failure) || translateNow('chat.somethingWrong')
}
