import { create } from 'zustand'
import type { ChatMessage } from '../../common/meeting.ts'
import { onAccountChange } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { dataOf, resultOf } from '../bridge/result.ts'
import { isKeptMessage } from '../research/chat-messages.ts'
import { refusalText } from '../texts/refusal.ts'

/** A stored message, and what the page knows about it beyond that. */
export interface ChatEntry {
  id: string
  message: ChatMessage
  /** The request that produced this answer. */
  requestId?: string
  /** The question for which research is offered under it. */
  offer?: string
  lookup?: { lookupId: string; step: string | null; failed?: true }
}

interface ConversationState {
  entries: ChatEntry[]
  isLoaded: boolean
  /** The request whose answer is on its way. */
  currentRequestId: string | null
  input: string
  error: string | null
}

export function entryOf(message: ChatMessage): ChatEntry {
  return { id: crypto.randomUUID(), message }
}

const open = new Map<string, Conversation>()

/**
 * The chat of one meeting. It stays in memory while a panel shows it or a request works on it, so an answer always
 * lands in the meeting where it was asked; after that it is read from disk again, where sync may have changed it.
 */
export class Conversation {
  readonly meetingId: string
  readonly useState = create<ConversationState>(() => ({
    entries: [],
    isLoaded: false,
    currentRequestId: null,
    input: '',
    error: null,
  }))
  #holders = 0
  /** As last read or saved. */
  #stored: ChatMessage[] = []
  #loading: Promise<void> | null = null

  private constructor(meetingId: string) {
    this.meetingId = meetingId
  }

  static of(meetingId: string): Conversation {
    const conversation = open.get(meetingId) ?? new Conversation(meetingId)
    open.set(meetingId, conversation)
    return conversation
  }

  get state(): ConversationState {
    return this.useState.getState()
  }

  /** False once the account has changed: nothing of it may be stored any more. */
  get isCurrent(): boolean {
    return open.get(this.meetingId) === this
  }

  get isHeld(): boolean {
    return this.#holders > 0
  }

  set(change: Partial<ConversationState>): void {
    this.useState.setState(change)
  }

  updateEntry(id: string, change: (entry: ChatEntry) => Partial<ChatEntry>): void {
    this.set({
      entries: this.state.entries.map(entry => (entry.id === id ? { ...entry, ...change(entry) } : entry)),
    })
  }

  /** Returns the release. */
  hold(): () => void {
    this.#holders += 1
    return () => {
      this.#holders -= 1
      if (this.#holders > 0) return
      this.#loading = null
      this.set({ entries: [], isLoaded: false })
    }
  }

  /** Fails when the stored chat can't be read; the next call tries again. */
  load(): Promise<void> {
    const loading: Promise<void> =
      this.#loading ??
      dataOf(bridge()?.chat.load(this.meetingId)).then(
        messages => {
          if (this.#loading !== loading) return
          this.#stored = messages
          this.set({ entries: messages.map(entryOf), isLoaded: true })
        },
        error => {
          if (this.#loading === loading) this.#loading = null
          throw error
        },
      )
    this.#loading = loading
    return loading
  }

  /** After another device changed the meeting: the next save would otherwise drop what was asked there. */
  async reload(): Promise<void> {
    const before = this.state.entries
    const stored = await dataOf(bridge()?.chat.load(this.meetingId))
    const { entries, isLoaded, currentRequestId } = this.state
    if (!isLoaded || currentRequestId || entries !== before) return
    const shown = entries.map(({ message }) => message).filter(isKeptMessage)
    this.#stored = stored
    if (JSON.stringify(shown) === JSON.stringify(stored)) return
    // what is under way finds its entry by the id
    const known = new Map(entries.map(entry => [JSON.stringify(entry.message), entry]))
    this.set({ entries: stored.map(message => known.get(JSON.stringify(message)) ?? entryOf(message)) })
  }

  /** Changes the chat and stores it, but never over a stored chat that wasn't read. */
  async edit(change: (entries: ChatEntry[]) => ChatEntry[]): Promise<void> {
    const release = this.hold()
    try {
      if (!this.state.isLoaded) await this.load()
      this.set({ entries: change(this.state.entries) })
      const messages = this.state.entries.map(({ message }) => message).filter(isKeptMessage)
      if (!this.isCurrent) return
      const read = this.#stored
      this.#stored = messages
      const result = await resultOf(bridge()?.chat.save(this.meetingId, messages, read))
      if (!result.success) this.set({ error: refusalText('failures.save', result) })
    } catch (error) {
      console.warn('[Chat] the stored chat could not be read:', error)
    } finally {
      release()
    }
  }
}

onAccountChange(() => open.clear())
