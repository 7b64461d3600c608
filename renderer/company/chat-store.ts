/*
 * Keeps each conversation with the company in a zustand store of its own and ties it to the event
 * stream of its route. `ask` subscribes on first use, notes a new request id as running and starts
 * the answer; `take` then folds the pushed events into the last turn until one of them ends it.
 * Two stores are shared by the whole app, and `createChat` makes further ones for a scope.
 */
import { create } from 'zustand'
import type { CompanyChatPush } from '../../common/company/chat-events.ts'
import type { CompanySubjectRef } from '../../common/company/ids.ts'
import { type ChatTurn, changeLast, endsAnswer, foldChatEvent, historyOf } from './chat-turns.ts'
import { companyApi, newCompanyRequestId } from './company-api.ts'

interface Chat {
  turns: ChatTurn[]
  /** `after`: the conversation to continue, where it isn't the whole one. */
  ask: (question: string, after?: ChatTurn[]) => void
  /** The answer ends with its stream. */
  cancel: () => void
  /** Ends the answer at once, whatever still arrives. */
  stop: () => void
  clear: () => void
}

/** A conversation with the company's chat or agentic search. With a `scope`, only its meetings count. */
export function createChat(route: 'chat' | 'agentic', scope?: CompanySubjectRef) {
  let unsubscribe: (() => void) | undefined
  /** Of the answer that is under way. */
  let running: string | null = null
  return create<Chat>()((set, get) => {
    const take = ({ requestId, event }: CompanyChatPush) => {
      // Late events of a stopped, finished or cleared answer end here, because their id no longer
      // equals `running`.
      if (requestId !== running) return
      if (endsAnswer(event)) running = null
      set({ turns: changeLast(get().turns, turn => foldChatEvent(turn, event)) })
    }
    // Only requests the end: `running` stays set, so the turn remains pending until an end or
    // error event arrives.
    const cancel = () => {
      if (running)
        companyApi()
          ?.chatCancel(running)
          .catch(() => {})
    }
    return {
      turns: [],
      ask: (question, after = get().turns) => {
        const company = companyApi()
        // One answer at a time: a question asked meanwhile is dropped, not queued.
        if (!company || running) return
        const isSearch = route === 'agentic'
        unsubscribe ??= isSearch ? company.onAgenticEvent(take) : company.onChatEvent(take)
        const requestId = newCompanyRequestId(scope && 's')
        const messages = historyOf(after, isSearch).concat({ role: 'user', content: question })
        // Id and turn must be in place before the call goes out, since `take` ignores an unknown
        // id and changes the last turn.
        running = requestId
        set({ turns: [...after, { question, content: '', pending: true }] })
        const started = isSearch
          ? company.agenticStart(requestId, messages)
          : company.chatStart(requestId, messages, scope)
        // A start that resolves to false or rejects becomes an error event. Going through `take`,
        // it has no effect once the answer was stopped or cleared.
        const fail = () => take({ requestId, event: { type: 'error', error: 'unavailable' } })
        started.then(isStarted => isStarted || fail(), fail)
      },
      cancel,
      stop: () => {
        cancel()
        if (running) take({ requestId: running, event: { type: 'end' } })
      },
      // `cancel` has to come first, as it reads `running`. The next `ask` subscribes anew.
      clear: () => {
        cancel()
        unsubscribe?.()
        unsubscribe = undefined
        running = null
        set({ turns: [] })
      },
    }
  })
}

export const useCompanyChat = createChat('chat')
export const useAgenticSearch = createChat('agentic')

export function clearChats(): void {
  for (const chat of [useCompanyChat, useAgenticSearch]) chat.getState().clear()
}
