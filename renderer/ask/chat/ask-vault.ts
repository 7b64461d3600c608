import type { HomeAnswer } from '../../../common/home-chat.ts'
import type { AnswerExtras } from '../../../common/memory/answer-extras.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { waitForDispatch } from '../../memory/research-tasks.ts'
import { historyForModel, isKeptMessage } from '../../research/chat-messages.ts'
import { setVault } from '../../store/vault.ts'
import { failureReason } from '../../texts/refusal.ts'
import { translateNow } from '../../texts/translate.ts'
import { changesNotice } from './answer-text.ts'
import { type HomeConversation, turnOf } from './home-conversation.ts'

/** Sends a question, streams its answer into the conversation and saves both. Null when there was no answer; the conversation has the `error`. */
export async function askVault(
  conversation: HomeConversation,
  question: string,
  forceResearch: boolean,
): Promise<HomeAnswer | null> {
  const requestId = crypto.randomUUID()
  const kept = conversation.turns.filter(({ message }) => isKeptMessage(message))
  const messages = historyForModel(kept.map(({ message }) => message))
  const asked = turnOf({ role: 'user', content: question })
  const slot = turnOf(answerOf(''))
  conversation.beginRequest(requestId, [...kept, asked, slot])

  const unsubscribe = bridge()?.vault.onDelta(event => {
    if (event.requestId === requestId)
      conversation.updateTurn(slot.id, ({ message }) => ({
        message: answerOf(message.content + event.delta),
      }))
  })
  const result = await resultOf(
    bridge()?.vault.ask({
      requestId,
      question,
      messages,
      allowResearch: true,
      ...(forceResearch && { forceResearch }),
    }),
  )
  unsubscribe?.()
  try {
    if (!conversation.isCurrent) return null
    if (!result.success) {
      conversation.failRequest(failureText(result), [asked.id, slot.id])
      return null
    }
    const { store, ...answer } = result.data
    setVault(store)
    // a model may record what it was told without a word
    const text = answer.display || changesNotice(answer, translateNow)
    const taskId = answer.researchTaskId ?? (text ? null : await waitForDispatch(requestId))
    conversation.updateTurn(slot.id, () =>
      taskId
        ? { message: conversation.awaitResearch(taskId) }
        : {
            message: {
              ...answerOf(text || translateNow('vault.noAnswer')),
              extras: extrasOf(answer),
            },
          },
    )
    return answer
  } finally {
    void conversation.endRequest()
  }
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

function answerOf(content: string) {
  return { role: 'assistant', content } as const
}

function failureText(failure: { code?: string; error?: string }): string {
  const isLimited = (failure.code ?? failure.error) === 'rate-limited'
  const reason = isLimited ? translateNow('memory.research.rateLimited') : failureReason(failure)
  return [translateNow('chat.somethingWrong'), reason].filter(Boolean).join(': ')
}
