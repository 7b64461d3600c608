import { useEffect } from 'react'
import { create } from 'zustand'
import { withNewMessages } from '../../common/chat-merge.ts'
import type { ChatMessage } from '../../common/meeting.ts'
import { sayAnswer } from '../answers/say-answer.ts'
import { onAccountChange } from '../bridge/account.ts'
import {
  isChatOpen,
  markChatOpen,
  originKey,
  type ResearchOrigin,
  rememberResearchOrigin,
} from '../memory/client/research-origins.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { refusalText } from '../texts/refusal.ts'
import {
  fillResearchAnswer,
  historyForModel,
  isKeptMessage,
  markResearchMissing,
  researchPlaceholder,
} from './chat-messages.ts'
import { loadChat, onStoredChange, saveChat } from './stored-chat.ts'

/** A message, and what the page knows about it beyond what is stored. */
export interface ChatEntry {
  /** That of the request, for an answer that was given since the chat was read. */
  id: string
  message: ChatMessage
  /** The question for which research is offered under it. */
  offer?: string
  lookup?: { lookupId: string; step: string | null; failed?: true }
}

interface ChatState {
  entries: ChatEntry[]
  /** The request whose answer is on its way. */
  requestId: string | null
  /** Why the last question has no answer, or why the chat isn't stored. */
  error: string | null
}

function entryOf(message: ChatMessage): ChatEntry {
  return { id: crypto.randomUUID(), message }
}

const threads = new Map<string, ChatThread>()
onAccountChange(() => threads.clear())

/** The chat of one meeting, or one of the home chat's. An answer lands where it was asked, whatever is shown by then. */
export class ChatThread {
  readonly origin: ResearchOrigin
  readonly useState = create<ChatState>(() => ({ entries: [], requestId: null, error: null }))
  /** As last read or saved: whatever else is stored came from another device. */
  #stored: ChatMessage[] = []
  #isRead = false
  #saving = Promise.resolve()

  private constructor(origin: ResearchOrigin) {
    this.origin = origin
  }

  static of(origin: ResearchOrigin): ChatThread {
    const thread = threads.get(originKey(origin)) ?? new ChatThread(origin)
    threads.set(originKey(origin), thread)
    return thread
  }

  /** Keeps an answer that is still on its way from bringing a deleted chat back. */
  discard(): void {
    threads.delete(originKey(this.origin))
  }

  /** False once it was deleted or the account has changed: nothing of it may be stored any more. */
  get isCurrent(): boolean {
    return threads.get(originKey(this.origin)) === this
  }

  get state(): ChatState {
    return this.useState.getState()
  }

  /** Research is offered for as long as the user stays with the chat. */
  withdrawOffers(): void {
    // with every change the chat scrolls to its end
    if (!this.state.entries.some(({ offer }) => offer)) return
    this.useState.setState(({ entries }) => ({ entries: entries.map(({ offer: _, ...entry }) => entry) }))
  }

  /** Takes over what is stored, unless a question is under way. False when there is nothing or it can't be read. */
  async load(): Promise<boolean> {
    return this.state.requestId !== null || this.#read()
  }

  async #read(): Promise<boolean> {
    await this.#saving
    const before = this.state.entries
    const stored = await loadChat(this.origin)
    if (!stored || this.state.entries !== before) return stored !== null
    // what a failed save left behind stays
    const messages = withNewMessages(
      stored,
      before.map(({ message }) => message),
      this.#stored,
    )
    this.#stored = stored
    this.#isRead = true
    // what is under way finds its entry by the id
    const known = before.map(entry => ({ entry, text: JSON.stringify(entry.message) }))
    const entries = messages.map(message => {
      const at = known.findIndex(({ text }) => text === JSON.stringify(message))
      return at < 0 ? entryOf(message) : known.splice(at, 1)[0]!.entry
    })
    if (entries.length !== before.length || entries.some((entry, i) => entry !== before[i]))
      this.useState.setState({ entries })
    return true
  }

  /** Shows a question and the place for its answer. Returns the request's id and the messages before it. */
  async begin(question: ChatMessage): Promise<{ requestId: string; messages: ChatMessage[] }> {
    const requestId = crypto.randomUUID()
    this.useState.setState({ requestId, error: null })
    // the question may refer to what was asked before, and belongs below it
    if (!this.#isRead) await this.#read()
    const kept = this.state.entries.filter(({ message }) => isKeptMessage(message))
    const answer: ChatEntry = { id: requestId, message: { ...question, role: 'assistant', content: '' } }
    this.useState.setState({ entries: [...kept, entryOf(question), answer] })
    return { requestId, messages: historyForModel(kept.map(({ message }) => message)) }
  }

  readonly addText = ({ requestId, delta }: { requestId: string; delta: string }): void => {
    if (requestId !== this.state.requestId) return
    this.update(requestId, ({ message }) => ({ message: { ...message, content: message.content + delta } }))
  }

  /** Takes the question back out of the chat, for the user to ask again. */
  fail(error: string): void {
    const { entries, requestId } = this.state
    const answerAt = entries.findIndex(({ id }) => id === requestId)
    this.useState.setState({ error, requestId: null, entries: entries.toSpliced(answerAt - 1, 2) })
  }

  /** Stores the question with its answer. */
  async end(change: (answer: ChatEntry) => Partial<ChatEntry>): Promise<void> {
    if (this.state.requestId) this.update(this.state.requestId, change)
    this.useState.setState(({ entries }) => ({
      requestId: null,
      entries: entries.filter(({ message }) => isKeptMessage(message)),
    }))
    await this.#save()
    // a task that was quick has settled before its place was stored
    this.fillResearchAnswers()
    await this.load()
  }

  /** To a screen reader, while the chat is shown. */
  say(answer: string): void {
    if (answer && isChatOpen(this.origin)) sayAnswer(answer)
  }

  update(id: string, change: (entry: ChatEntry) => Partial<ChatEntry>): void {
    this.useState.setState(({ entries }) => ({
      entries: entries.map(entry => (entry.id === id ? { ...entry, ...change(entry) } : entry)),
    }))
  }

  add(message: ChatMessage): void {
    this.useState.setState(({ entries }) => ({ entries: [...entries, entryOf(message)] }))
    void this.#save()
  }

  /** The message that stands for a task until its answer comes back to this chat. */
  awaitResearch(taskId: string, extra?: Pick<ChatMessage, 'at'>): ChatMessage {
    rememberResearchOrigin(taskId, this.origin)
    return researchPlaceholder(taskId, extra)
  }

  fillResearchAnswers(): void {
    const { tasks } = useMemoryStore.getState()
    for (const { message } of this.state.entries) {
      const task = message.research && tasks[message.research.taskId]
      if (task) this.#changeMessages(messages => fillResearchAnswer(messages, task))
    }
  }

  reportMissingResearch(taskId: string): void {
    this.#changeMessages(messages => markResearchMissing(messages, taskId))
  }

  /** `change` keeps the order and number of messages, or returns null when there is nothing to do. */
  #changeMessages(change: (messages: ChatMessage[]) => ChatMessage[] | null): void {
    const { entries } = this.state
    const changed = change(entries.map(({ message }) => message))
    if (!changed) return
    this.useState.setState({ entries: entries.map((entry, i) => ({ ...entry, message: changed[i]! })) })
    void this.#save()
  }

  async #save(): Promise<void> {
    const messages = this.state.entries.map(({ message }) => message).filter(isKeptMessage)
    if (messages.length === 0 || !this.isCurrent) return
    const read = this.#stored
    this.#stored = messages
    this.#saving = saveChat(this.origin, messages, read).then(result => {
      if (result.success) return
      this.#stored = read
      this.useState.setState({ error: refusalText('failures.save', result) })
    })
    await this.#saving
  }
}

/** While a chat is shown it follows its stored copy and fills in its own research answers. */
export function useShownChat(thread: ChatThread): void {
  const tasks = useMemoryStore(store => store.tasks)
  const settledEntries = thread.useState(({ requestId, entries }) => (requestId ? null : entries))
  useEffect(() => markChatOpen(thread.origin), [thread])
  useEffect(() => {
    thread.withdrawOffers()
    void thread.load()
    return onStoredChange(thread.origin, () => void thread.load())
  }, [thread])
  useEffect(() => {
    if (settledEntries) thread.fillResearchAnswers()
  }, [thread, tasks, settledEntries])
}
