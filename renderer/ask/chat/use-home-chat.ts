import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { dataForAccount } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { useBusy } from '../../kit/busy.ts'
import type { Notify } from '../../kit/notice.ts'
import {
  chooseHomeConversation,
  homeChatIntent,
  openHomeChatEvent,
  requestNewHomeChat,
  requestRestoreHomeChat,
} from '../../memory/client/home-chat-intent.ts'
import { isChatOpen, markChatOpen } from '../../memory/client/research-origins.ts'
import { useMemoryStore } from '../../memory/memory-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { useQuestionDraft } from '../composer/question-draft.ts'
import { changesNotice } from './answer-text.ts'
import { askVault } from './ask-vault.ts'
import { deleteConversation } from './history.ts'
import { HomeConversation } from './home-conversation.ts'

/** Which conversation the page shows, and what the user does with it. */
export function useHomeChat(notify: Notify, onNewChat: () => void) {
  const t = useTranslate()
  const [conversation, setConversation] = useState(() => new HomeConversation())
  const [researchOn, setResearchOn] = useState(false)
  const [, setDraft] = useQuestionDraft()
  const [asking, run] = useBusy()
  const busy = conversation.useState(state => state.requestId !== null) || asking
  /** Counts the user's steps, so that a conversation that loads late never replaces what they did meanwhile. */
  const step = useRef(0)

  function show(next: HomeConversation | null) {
    step.current += 1
    setConversation(next ?? new HomeConversation())
    if (next) requestRestoreHomeChat(next.id)
    else requestNewHomeChat()
  }

  async function open(id: string) {
    const started = ++step.current
    const loaded = id === conversation.id ? null : await HomeConversation.load(id)
    if (loaded && step.current === started) show(loaded)
  }

  function startNew() {
    show(null)
    notify(null)
    onNewChat()
  }

  async function remove(id: string) {
    if (!(await deleteConversation(id))) return
    HomeConversation.discard(id)
    if (isChatOpen({ kind: 'home', convId: id })) startNew()
  }

  async function ask(question: string, forceResearch = researchOn) {
    if (!question.trim() || busy) return
    step.current += 1
    // already now, so that leaving the page and coming back shows the answer as it arrives
    requestRestoreHomeChat(conversation.id)
    const answer = await run(askVault(conversation, question.trim(), forceResearch))
    if (forceResearch) setResearchOn(false)
    if (conversation.error)
      setDraft(typed => (typed.text ? typed : { text: question, caret: question.length }))
    const text = answer && changesNotice(answer, t)
    if (text) notify({ text, shownMs: answer.refusedOps.length > 0 ? 12_000 : 6_000 })
  }

  const onPageOpen = useEffectEvent(async () => {
    const pending = useMemoryStore.getState().consumePendingAsk()
    if (pending) return ask(pending.question, pending.forceResearch)
    const started = step.current
    const restored = await conversationToRestore()
    if (step.current === started) show(restored)
  })
  const onOpenRequest = useEffectEvent((event: Event) => void open((event as CustomEvent<string>).detail))
  useEffect(() => {
    void onPageOpen()
    const listener = (event: Event) => onOpenRequest(event)
    window.addEventListener(openHomeChatEvent, listener)
    return () => {
      step.current += 1
      window.removeEventListener(openHomeChatEvent, listener)
    }
  }, [])
  useEffect(() => markChatOpen({ kind: 'home', convId: conversation.id }), [conversation])
  useEffect(() => bridge()?.memory.onChanged(() => void conversation.reload()), [conversation])

  const toggleResearch = () => setResearchOn(!researchOn)
  return { conversation, busy, researchOn, toggleResearch, ask, open, startNew, remove }
}

async function conversationToRestore(): Promise<HomeConversation | null> {
  const list = await dataForAccount(bridge()?.chats.list())
  if (!list) return null
  const choice = chooseHomeConversation({ newestMeta: list[0], now: Date.now(), intent: homeChatIntent() })
  return choice === 'new' ? null : HomeConversation.load(choice.restore)
}
