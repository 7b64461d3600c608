/*
 * Keeps the id of the conversation on the page and carries out the user's steps: open, start,
 * delete, ask. The thread is looked up from the id at each render, so changing the id changes the
 * whole conversation. Loads take time, so each remembers the step count before it waits and shows
 * its result only if the count is still the same. When the page opens, a pending question is asked
 * at once; without one, an earlier conversation may be restored.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { dataForAccount } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { useWindowEvent } from '../../kit/behaviour/window-event.ts'
import type { Notify } from '../../kit/notice.ts'
import {
  chooseHomeConversation,
  homeChatIntent,
  openHomeChatEvent,
  requestNewHomeChat,
  requestRestoreHomeChat,
} from '../../memory/client/home-chat-intent.ts'
import { isChatOpen } from '../../memory/client/research-origins.ts'
import { useMemoryStore } from '../../memory/memory-store.ts'
import { ChatThread } from '../../research/chat-thread.ts'
import { useTranslate } from '../../texts/language.tsx'
import { useQuestionDraft } from '../composer/question-draft.ts'
import { changesNotice } from './answer-text.ts'
import { askVault } from './ask-vault.ts'
import { deleteConversation } from './history.ts'

/** Which conversation the page shows, and what the user does with it. */
export function useHomeChat(notify: Notify, onNewChat: () => void) {
  const t = useTranslate()
  const [id, setId] = useState<string>(() => crypto.randomUUID())
  const thread = threadOf(id)
  const [researchOn, setResearchOn] = useState(false)
  const [, setDraft] = useQuestionDraft()
  const busy = thread.useState(state => state.requestId !== null)
  /** Counts the user's steps, so that a conversation that loads late never replaces what they did meanwhile. */
  const step = useRef(0)

  function show(next: string | null) {
    // Showing is itself a step, so a load that began earlier can no longer take over the page.
    step.current += 1
    setId(next ?? crypto.randomUUID())
    if (next) requestRestoreHomeChat(next)
    else requestNewHomeChat()
  }

  async function open(next: string) {
    // Counted even if `next` is already shown, which calls off an earlier load. From step 4 this
    // makes `started` 5; a question asked during the load makes the count 6, and the loaded
    // conversation is not shown.
    const started = ++step.current
    if (next !== id && (await threadOf(next).load()) && step.current === started) show(next)
  }

  function startNew() {
    show(null)
    notify(null)
    onNewChat()
  }

  async function remove(removed: string) {
    // The stored copy goes first: if that fails, the thread, its request and the page stay as they
    // are.
    if (!(await deleteConversation(removed))) return
    const { requestId } = threadOf(removed).state
    if (requestId) void resultOf(bridge()?.vault.cancel(requestId))
    threadOf(removed).discard()
    if (isChatOpen({ kind: 'home', convId: removed })) startNew()
  }

  async function ask(question: string, forceResearch = researchOn) {
    // The state is read at the moment of the call, not from the last render, so a second question
    // is ignored while one is under way.
    if (!question.trim() || thread.state.requestId) return
    step.current += 1
    // already now, so that leaving the page and coming back shows the answer as it arrives
    requestRestoreHomeChat(id)
    const answer = await askVault(thread, question.trim(), forceResearch)
    // Forced research holds for one question, whether or not it got an answer.
    if (forceResearch) setResearchOn(false)
    if (thread.state.error)
      setDraft(typed => (typed.text ? typed : { text: question, caret: question.length }))
    const text = answer && changesNotice(answer, t)
    // Refused changes stay readable for 12 seconds, saved ones alone for 6.
    if (text) notify({ text, shownMs: answer.refusedOps.length > 0 ? 12_000 : 6_000 })
  }

  const onPageOpen = useEffectEvent(async () => {
    const pending = useMemoryStore.getState().consumePendingAsk()
    if (pending) {
      // who types in the command menu by now goes on there
      if (!document.activeElement?.matches(':read-write')) onNewChat()
      return ask(pending.question, pending.forceResearch)
    }
    const started = step.current
    const restored = await conversationToRestore()
    if (step.current === started) show(restored)
  })
  useWindowEvent(openHomeChatEvent, ({ detail }) => open(detail))
  useEffect(() => {
    void onPageOpen()
    // Leaving the page counts as a step, so a restore that finishes afterwards shows nothing.
    return () => {
      step.current += 1
    }
  }, [])

  const toggleResearch = () => setResearchOn(!researchOn)
  return { id, thread, busy, researchOn, toggleResearch, ask, open, startNew, remove }
}

function threadOf(convId: string): ChatThread {
  return ChatThread.of({ kind: 'home', convId })
}

async function conversationToRestore(): Promise<string | null> {
  const list = await dataForAccount(bridge()?.chats.list())
  if (!list) return null
  const choice = chooseHomeConversation({ newestMeta: list[0], now: Date.now(), intent: homeChatIntent() })
  // Null, which starts a new conversation, also stands for a chosen one that could not be loaded.
  return choice !== 'new' && (await threadOf(choice.restore).load()) ? choice.restore : null
}
