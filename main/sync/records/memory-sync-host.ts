/*
 * Wires the sync engine to one account's memory and sets the times of its cycles. Two timers lead
 * to the same cycle: a regular one that first asks the engine whether it is due, and a short one
 * that restarts with each local change. The state shown to the user comes from the result of the
 * last cycle, the other figures from the engine. Erasing a contact's traces and adapting the chat
 * store to the engine also happen here.
 */
import { withMissingMessages } from '../../../common/chat-merge.ts'
import type { ChatConversation } from '../../../common/home-chat.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import type { MemorySyncStatus } from '../../../common/memory/status.ts'
import { listOf } from '../../../common/values.ts'
import type { Tables } from '../../accounts/backend-client.ts'
import type { SyncedConversations } from '../../identity/home-chat/chat-history-store.ts'
import type { LeasePort } from '../../memory/context/context.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import type { RecordSync } from '../../memory/service/record-sync.ts'
import type { ExternalRecordAdapter } from './adapters.ts'
import { backUpMemory, removeMemoryBackups } from './backup.ts'
import type { SyncedIdentity } from './cycle.ts'
import { RecordSyncEngine } from './engine.ts'
import { forgetSyncedVersion } from './identity/fingerprints.ts'
import { MemorySyncTransport } from './transport.ts'
import { recordCrypto } from './wire.ts'

const FIRST_DELAY_MS = 2000
const INTERVAL_MS = 30_000
const SOON_MS = 3000

interface MemorySyncHostOptions {
  userId: string
  userDataDir: string
  db: MemoryDb
  identity: SyncedIdentity & { filePath: () => string | null }
  /** Bound to this account. */
  tables: Tables
  masterKey: () => Uint8Array | null
  conversations: SyncedConversations
  lang: () => MemoryLanguage
  intervalMs?: number
  onApplied: (kinds: string[]) => void
}

/** Decides when one open memory is synchronised: regularly, and shortly after the user changed it. */
export class MemorySyncHost implements RecordSync {
  readonly engine: RecordSyncEngine
  readonly #options: MemorySyncHostOptions
  /**
   * Stays "never" until the first cycle has ended.
   */
  #state: MemorySyncStatus['state'] = 'never'
  #running = false
  #periodicTimer: NodeJS.Timeout | undefined
  #soonTimer: NodeJS.Timeout | undefined

  constructor(options: MemorySyncHostOptions) {
    const { userId, userDataDir, db, identity, masterKey, lang, onApplied } = options
    this.#options = options
    this.engine = new RecordSyncEngine({
      db,
      identity,
      onApplied,
      transport: new MemorySyncTransport(options.tables),
      // The master key is asked for at each call, so one that becomes available later is picked up
      // without a new engine. Without a key there is no crypto either.
      crypto: () => {
        const key = masterKey()
        return key && recordCrypto(key)
      },
      backup: () => backUpMemory(userDataDir, userId, db, identity.filePath()),
      external: new Map([['conversation', conversationSyncAdapter(options.conversations)]]),
      lang,
    })
  }

  start(): void {
    this.#running = true
    this.#tickIn(FIRST_DELAY_MS)
  }

  /** A running cycle ends by itself. */
  stop(): void {
    // Clearing the timers isn't enough: a tick that is waiting for its cycle would set the next
    // one, and this flag keeps it from doing so.
    this.#running = false
    clearTimeout(this.#periodicTimer)
    clearTimeout(this.#soonTimer)
  }

  /** Only the regular cycles ask an account without sync whether it has it by now. */
  isBehind(): boolean {
    return this.#state !== 'off' && this.engine.isBehind()
  }

  async syncNow(): Promise<MemorySyncStatus> {
    await this.#cycle()
    return this.status()
  }

  status(): MemorySyncStatus {
    const { lastSyncAt, lastError, records, pending, conflicts } = this.engine.status()
    return { state: this.#state, lastSyncAt, lastError, records, pending, conflicts }
  }

  leasePort(): LeasePort {
    return this.engine.leases
  }

  /** Runs a cycle shortly after the last change, whatever the backoff says. */
  noteLocalChange(): void {
    // Each change starts the wait again: changes at 0 and 2 seconds lead to one cycle, at 5
    // seconds.
    clearTimeout(this.#soonTimer)
    if (this.#running) this.#soonTimer = setTimeout(() => void this.#cycle(), SOON_MS).unref()
  }

  noteIdentity(store: VaultStore): void {
    // The engine compares the store with what it knows, so a store without news queues nothing and
    // starts no timer.
    if (this.engine.noteIdentity(store) > 0) this.noteLocalChange()
  }

  noteConversation(id: string): void {
    this.engine.noteChange('conversation', id)
    this.noteLocalChange()
  }

  /** After a contact was deleted for good: the lost versions that mention it and the backups still tell of it. */
  async eraseTraces(entityId: string): Promise<void> {
    const { db, userDataDir, userId } = this.#options
    // The id is searched for with its JSON quotes, so that "a:1" doesn't also match "a:12".
    db.run(
      'DELETE FROM sync_conflicts WHERE id = ? OR instr(lost_json, ?)',
      entityId,
      JSON.stringify(entityId),
    )
    // the row stays until the deletion is pushed, but its fingerprint is the whole contact
    forgetSyncedVersion(db, 'entity', entityId)
    db.run('DELETE FROM sync_gists WHERE entity_id = ?', entityId)
    await removeMemoryBackups(userDataDir, userId)
  }

  async #cycle(): Promise<void> {
    const { status } = await this.engine.sync()
    // "off" also makes isBehind() answer false, until a later cycle ends with another status.
    this.#state = status === 'disabled' ? 'off' : status
  }

  /**
   * The next wait begins only after the cycle has ended, so regular cycles can't overlap each
   * other. With the default interval, one that takes 5 seconds is followed by the next tick 35
   * seconds after it began.
   */
  #tickIn(delayMs: number): void {
    const tick = async () => {
      if (this.engine.isDue()) await this.#cycle()
      this.#tickIn(this.#options.intervalMs ?? INTERVAL_MS)
    }
    // An unreferenced timer doesn't keep the process alive.
    if (this.#running) this.#periodicTimer = setTimeout(() => void tick(), delayMs).unref()
  }
}

function conversationSyncAdapter(conversations: SyncedConversations): ExternalRecordAdapter {
  return {
    ...conversations,
    // The very object that was read is handed back when the change left it alone, and null is
    // passed on as it is. Any other result is stored under the id that was asked for, whatever id
    // it carries itself.
    update: (id, change) =>
      conversations.update(id, stored => {
        const changed = change(stored) as ChatConversation | null
        return changed === stored ? stored : changed && { ...changed, id }
      }),
    // The remote version supplies the fields, but the messages are put together from both sides,
    // so a chat continued on two devices isn't cut down to one of them.
    unite: (local, remote) => {
      const [ours, theirs] = [local as ChatConversation, remote as unknown as ChatConversation]
      return { ...remote, messages: withMissingMessages(listOf(theirs.messages), ours.messages) }
    },
  }
}
