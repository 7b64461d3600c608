import { create } from 'zustand'
import type { ChatConversation } from '../../../common/home-chat.ts'
import type { ChatMessage } from '../../../common/meeting.ts'
import { accountGuard, dataForAccount, onAccountChange } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { rememberResearchOrigin } from '../../memory/client/research-origins.ts'
import { useMemoryStore } from '../../memory/memory-store.ts'
import {
  fillResearchAnswer,
  isKeptMessage,
  markResearchMissing,
  researchPlaceholder,
} from '../../research/chat-messages.ts'
import { saveConversation } from './history.ts'

export interface Turn {
  id: string
  message: ChatMessage
}

export function turnOf(message: ChatMessage): Turn {
  return { id: crypto.randomUUID(), message }
}

/** The conversations with a question under way, whose stored copy is out of date. */
const answering = new Map<string, HomeConversation>()
onAccountChange(() => answering.clear())

/** One conversation of the home chat. A question holds on to it, so its answer lands here whatever is on screen by then. */
export class HomeConversation {
  readonly id: string
  readonly useState = create(() => ({
    turns: [] as Turn[],
    requestId: null as string | null,
    /** Why the last question has no answer. */
    error: null as string | null,
  }))
  readonly #isSameAccount = accountGuard()
  #createdAt: string | undefined
  /** As last read or saved: whatever else is stored came from another device. */
  #stored: ChatMessage[]
  #isDeleted = false

  constructor(stored?: ChatConversation) {
    this.id = stored?.id ?? crypto.randomUUID()
    this.#createdAt = stored?.createdAt
    this.#stored = stored?.messages ?? []
    this.useState.setState({ turns: stored?.messages.map(turnOf) ?? [] })
  }

  /** Null when it is gone or can't be read. */
  static async load(id: string): Promise<HomeConversation | null> {
    const running = answering.get(id)
    if (running) return running
    const stored = await dataForAccount(bridge()?.chats.get(id))
    return stored && new HomeConversation(stored)
  }

  /** Keeps an answer that is still on its way from bringing a deleted conversation back. */
  static discard(id: string): void {
    const conversation = answering.get(id)
    if (!conversation) return
    conversation.#isDeleted = true
    if (conversation.requestId) void resultOf(bridge()?.vault.cancel(conversation.requestId))
  }

  get turns(): Turn[] {
    return this.useState.getState().turns
  }

  get requestId(): string | null {
    return this.useState.getState().requestId
  }

  get error(): string | null {
    return this.useState.getState().error
  }

  /** False once it was deleted or the account has changed. */
  get isCurrent(): boolean {
    return !this.#isDeleted && this.#isSameAccount()
  }

  /** After another device went on with it. */
  async reload(): Promise<void> {
    const before = this.turns
    if (before.length === 0 || answering.has(this.id)) return
    const stored = await dataForAccount(bridge()?.chats.get(this.id))
    if (!stored || this.turns !== before) return
    this.#stored = stored.messages
    const isSame = (turn: Turn | undefined, message: ChatMessage): turn is Turn =>
      JSON.stringify(turn?.message) === JSON.stringify(message)
    // a copy that is only shorter is one whose save failed
    if (stored.messages.every((message, i) => isSame(before[i], message))) return
    const turns = stored.messages.map((message, i) =>
      isSame(before[i], message) ? before[i] : turnOf(message),
    )
    this.useState.setState({ turns })
  }

  beginRequest(requestId: string, turns: Turn[]): void {
    this.#createdAt ??= new Date().toISOString()
    answering.set(this.id, this)
    this.useState.setState({ requestId, turns, error: null })
  }

  /** Takes the question back out of the conversation, for the user to ask again. */
  failRequest(error: string, ids: readonly string[]): void {
    this.useState.setState({ error, turns: this.turns.filter(({ id }) => !ids.includes(id)) })
  }

  async endRequest(): Promise<void> {
    this.useState.setState({ requestId: null })
    await this.#save()
    if (!this.requestId) answering.delete(this.id)
    this.fillResearchAnswers()
    await this.reload()
  }

  updateTurn(id: string, change: (turn: Turn) => Partial<Turn>): void {
    this.useState.setState({
      turns: this.turns.map(turn => (turn.id === id ? { ...turn, ...change(turn) } : turn)),
    })
  }

  /** The message that stands for a task until its answer comes back to this conversation. */
  awaitResearch(taskId: string): ChatMessage {
    rememberResearchOrigin(taskId, { kind: 'home', convId: this.id })
    return researchPlaceholder(taskId)
  }

  /** The user took up the offer under an answer. */
  addOfferedResearch(turnId: string, taskId: string): void {
    this.updateTurn(turnId, ({ message }) => ({
      message: { ...message, extras: { ...message.extras, researchSuggestion: null } },
    }))
    this.useState.setState({ turns: [...this.turns, turnOf(this.awaitResearch(taskId))] })
    void this.#save()
  }

  fillResearchAnswers(): void {
    if (this.requestId) return
    const { tasks } = useMemoryStore.getState()
    for (const { message } of this.turns) {
      const task = message.research && tasks[message.research.taskId]
      if (task) this.#replaceMessages(fillResearchAnswer(this.#messages, task))
    }
  }

  reportMissingResearch(taskId: string): void {
    this.#replaceMessages(markResearchMissing(this.#messages, taskId))
  }

  get #messages(): ChatMessage[] {
    return this.turns.map(({ message }) => message)
  }

  #replaceMessages(changed: ChatMessage[] | null): void {
    if (!changed) return
    this.useState.setState({ turns: this.turns.map((turn, i) => ({ ...turn, message: changed[i]! })) })
    void this.#save()
  }

  async #save(): Promise<void> {
    const messages = this.#messages.filter(isKeptMessage)
    if (messages.length === 0 || !this.isCurrent) return
    const updatedAt = new Date().toISOString()
    const read = this.#stored
    this.#stored = messages
    await saveConversation(
      { id: this.id, title: '', messages, createdAt: this.#createdAt ?? updatedAt, updatedAt },
      read,
    )
  }
}
