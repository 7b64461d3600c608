/*
 * Stores chat conversations as JSON and serves them to the pages and to record sync. Every read
 * and write goes through #change, which runs a function on the stored list under a lock for that
 * file and writes only when a different array comes back. Page edits pass through #changeFromPage
 * on the way, which also tells the change hook. The list handed around is the cached one, so it
 * must be replaced and not altered in place.
 */
import { join } from 'node:path'
import { withNewMessages } from '../../../common/chat-merge.ts'
import type { ChatConversation, ChatSummary } from '../../../common/home-chat.ts'
import type { ChatMessage } from '../../../common/meeting.ts'
import { isRecord } from '../../../common/values.ts'
import { type AccountScope, checkedAccountId, throwIfAccountChanged } from '../../basics/account-scope.ts'
import { readJsonFile, replaceJsonFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'

const MAX_CONVERSATIONS = 300
const CHAT_TITLE_CHARS = 60
const NEW_CHAT_TITLE = 'New chat'

/** One account's conversations for record sync. Its writes don't call the change hook. */
export interface SyncedConversations {
  ids(): Promise<Array<{ id: string; at: string }>>
  read(id: string): Promise<ChatConversation | null>
  /** Nobody else writes while `change` turns the stored conversation into the new one, or into null to remove it. */
  update(id: string, change: (stored: ChatConversation | null) => ChatConversation | null): Promise<void>
}

/** The home chat's conversations: one file for each account. A call belongs to the account that was active when it was made. */
export class ChatHistoryStore {
  readonly #userData: string
  readonly #account: () => AccountScope
  readonly #lock = new KeyedLock()
  /**
   * Holds the file used last; another account's file takes its place.
   */
  #cache: { path: string; conversations: ChatConversation[] } | null = null
  /**
   * There is one hook at a time. Its signal is compared with that of the scope, so it stays silent
   * for any other account.
   */
  #hook: { signal: AbortSignal; onChange: (id: string) => void } | null = null

  constructor(userData: string, account: () => AccountScope) {
    this.#userData = userData
    this.#account = account
  }

  /** Hears what the pages save and delete, for as long as that account is active. */
  setChangeHook({ signal }: AccountScope, onChange: (id: string) => void): void {
    this.#hook = { signal, onChange }
  }

  async list(): Promise<ChatSummary[]> {
    return summariesOf(await this.#read(this.#account()))
  }

  async get(id: string, scope = this.#account()): Promise<ChatConversation | null> {
    return (await this.#read(scope)).find(conversation => conversation.id === id) ?? null
  }

  /** Keeps the messages that came from elsewhere since the page read the conversation. */
  upsert(conversation: ChatConversation, read?: ChatMessage[]): Promise<ChatSummary[]> {
    const { id, messages } = conversation
    return this.#changeFromPage(id, stored => {
      const current = stored.find(each => each.id === id)
      // Merging needs both a stored version and what the page had read. Without either, the page's
      // messages are taken as they are.
      const all = current && read ? withNewMessages(messages, current.messages, read) : messages
      // The stored creation time wins over the one the page sends.
      const { createdAt } = current ?? conversation
      return withConversation(stored, { ...conversation, createdAt, messages: all })
    })
  }

  remove(id: string): Promise<ChatSummary[]> {
    return this.#changeFromPage(id, stored => without(stored, id))
  }

  syncedConversations(scope: AccountScope): SyncedConversations {
    return {
      ids: async () => (await this.#read(scope)).map(({ id, updatedAt }) => ({ id, at: updatedAt })),
      read: id => this.get(id, scope),
      update: async (id, change) => {
        await this.#change(scope, stored => {
          const current = stored.find(conversation => conversation.id === id) ?? null
          const changed = change(current)
          // Returning the very object it was given, or null where nothing was stored, means no
          // change: the same list goes back and nothing is written.
          if (changed === current) return stored
          return changed ? withConversation(stored, changed) : without(stored, id)
        })
      },
    }
  }

  idle(): Promise<void> {
    return this.#lock.idle()
  }

  async #changeFromPage(id: string, change: Change): Promise<ChatSummary[]> {
    // Taken before the first await, so a switch of account while waiting for the lock can't
    // redirect the edit.
    const scope = this.#account()
    const conversations = await this.#change(scope, stored => {
      // noted before it is written, or a version that arrives in between would replace it
      if (this.#hook?.signal === scope.signal) this.#hook.onChange(id)
      return change(stored)
    })
    return summariesOf(conversations)
  }

  /**
   * Reading takes the lock too, so it sees the writes queued before it. The unchanged list comes
   * back, so nothing is written.
   */
  #read(scope: AccountScope): Promise<ChatConversation[]> {
    return this.#change(scope, stored => stored)
  }

  async #change(scope: AccountScope, change: Change): Promise<ChatConversation[]> {
    throwIfAccountChanged(scope)
    const name = scope.userId === null ? 'anon' : checkedAccountId(scope.userId)
    const path = join(this.#userData, `tavrine-chats-${name}.json`)
    const result = await this.#lock.run(path, async () => {
      const stored = this.#cache?.path === path ? this.#cache.conversations : await readConversations(path)
      const conversations = change(stored)
      // Compares the arrays themselves, not their content: a new array is written even if it holds
      // the same conversations.
      if (conversations !== stored)
        await replaceJsonFile(path, { conversations }, { mode: 0o600, backup: true })
      // Set only after the write, so a failed write leaves the cache as it was.
      this.#cache = { path, conversations }
      return conversations
    })
    // The account may have changed during the wait. The caller then gets an error instead of the
    // other account's conversations, though a write that was made stays in the file of the account
    // it was meant for.
    throwIfAccountChanged(scope)
    return result
  }
}

/**
 * Gives back the same array for "no change" and a new one otherwise. It runs synchronously, within
 * the lock.
 */
type Change = (stored: ChatConversation[]) => ChatConversation[]

/**
 * A given title is only trimmed, never shortened. Otherwise the first user message with text
 * becomes the title, on one line: 61 characters turn into the first 59 and an ellipsis, which
 * makes 60.
 */
function conversationTitle({ title, messages }: ChatConversation): string {
  if (title?.trim()) return title.trim()
  const first = messages.find(({ role, content }) => role === 'user' && content?.trim())
  const text = first?.content.replace(/\s+/g, ' ').trim() ?? NEW_CHAT_TITLE
  return text.length > CHAT_TITLE_CHARS ? `${text.slice(0, CHAT_TITLE_CHARS - 1).trimEnd()}…` : text
}

function withConversation(stored: ChatConversation[], conversation: ChatConversation): ChatConversation[] {
  if (!isConversation(conversation)) throw new Error('A conversation needs an id, a time and its messages.')
  const titled = { ...conversation, title: conversationTitle(conversation) }
  // The old version goes out before the new one comes in, so an id occurs once. Past the limit,
  // the conversations with the oldest updatedAt fall away.
  return newestFirst([titled, ...without(stored, conversation.id)]).slice(0, MAX_CONVERSATIONS)
}

function without(stored: ChatConversation[], id: string): ChatConversation[] {
  return stored.filter(conversation => conversation.id !== id)
}

function newestFirst(conversations: ChatConversation[]): ChatConversation[] {
  // Times are compared as text, so they must share one sortable format, such as ISO 8601 in UTC.
  // toSorted leaves the cached array untouched.
  return conversations.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
}

function summariesOf(conversations: ChatConversation[]): ChatSummary[] {
  return newestFirst(conversations).map(({ id, title, createdAt, updatedAt, messages }) => ({
    id,
    title,
    createdAt,
    updatedAt,
    messageCount: messages.length,
  }))
}

async function readConversations(path: string): Promise<ChatConversation[]> {
  const isHistory = (value: unknown): value is { conversations: unknown[] } =>
    isRecord(value) && Array.isArray(value.conversations)
  // One malformed entry is left out without costing the rest of the history.
  return (await readJsonFile(path, isHistory))?.conversations.filter(isConversation) ?? []
}

/**
 * Checks just what sorting, lookup and merging rely on. A missing title passes, since
 * conversationTitle makes one up on saving.
 */
function isConversation(value: unknown): value is ChatConversation {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.updatedAt === 'string' &&
    Array.isArray(value.messages)
  )
}
