import type { HomeAnswer } from '../../../common/home-chat.ts'
import type { ChatMessage } from '../../../common/meeting.ts'
import type { AnswerExtras } from '../../../common/memory/answer-extras.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { waitForDispatch } from '../../memory/research-tasks.ts'
import type { ChatThread } from '../../research/chat-thread.ts'
import { setVault } from '../../store/vault.ts'
import { failureReason } from '../../texts/refusal.ts'
import { translateNow } from '../../texts/translate.ts'
import { changesNotice } from './answer-text.ts'

/** Sends a question, streams its answer into the chat and saves both. Null when there was no answer; the chat has the `error`. */
export async function askVault(
  thread: ChatThread,
  question: string,
  forceResearch: boolean,
): Promise<HomeAnswer | null> {
  const { requestId, messages } = await thread.begin({ role: 'user', content: question })
  const unsubscribe = bridge()?.vault.onDelta(thread.addText)
  const request = { requestId, question, messages, allowResearch: true }
  const result = await resultOf(bridge()?.vault.ask(forceResearch ? { ...request, forceResearch } : request))
  unsubscribe?.()
  if (!thread.isCurrent) return null
  if (!result.success) {
    thread.fail(failureText(result))
    return null
  }
  const { store, ...answer } = result.data
  setVault(store)
  // a model may record what it was told without a word
  const text = answer.display || changesNotice(answer, translateNow)
  const taskId = answer.researchTaskId ?? (text ? null : await waitForDispatch(requestId))
  const message: ChatMessage = taskId
    ? thread.awaitResearch(taskId)
    : { role: 'assistant', content: text || translateNow('vault.noAnswer'), extras: extrasOf(answer) }
  void thread.end(() => ({ message }))
  // the notice of what was recorded is said anyway
  if (answer.display || !text) thread.say(message.content)
  return answer
}

/** The rest of the answer is of use only at once. */
function extrasOf(answer: HomeAnswer): AnswerExtras {
  const { citations, noteCitations, coverage, resultStatus, researchSuggestion, otherPerson } = answer
  // that no meeting says what the user has just told is no news
  const isStatement = answer.appliedOps > 0 && resultStatus === 'nothing_found'
  return {
    citations,
    noteCitations,
    ...(!isStatement && { coverage, resultStatus }),
    researchSuggestion,
    otherPerson,
  }
}

function failureText(failure: { code?: string; error?: string }): string {
  const isLimited = (failure.code ?? failure.error) === 'rate-limited'
  const reason = isLimited ? translateNow('memory.research.rateLimited') : failureReason(failure)
  return [translateNow('chat.somethingWrong'), reason].filter(Boolean).join(': ')
}
