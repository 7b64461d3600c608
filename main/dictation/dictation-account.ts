/*
 * Builds the stores that belong to one user in that user's own folder and ties them to an abort
 * signal. The constructor sets up the spool, lexicon, queue and usage at once, while the history
 * opens asynchronously and the queue loads only after that attempt has ended. History changes are
 * mirrored into the memory, and changes applied from elsewhere come back through a reconcile.
 * After the abort, history is null and the memory getter returns null, so work that is still
 * pending finds nothing to write to.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { retentionCutoff } from '../../common/dictation/history.ts'
import { packaged } from '../basics/build.ts'
import { logError } from '../basics/error-log.ts'
import { inBackground } from '../basics/in-background.ts'
import type { DictationUsageItem } from './backend/dictation-api.ts'
import { UsageBatcher } from './backend/usage-batcher.ts'
import { fileId } from './file-names.ts'
import type { HistoryCipher } from './history/history-cipher.ts'
import { mirrorHistory, reconcileHistory } from './history/history-mirror.ts'
import { DictationHistoryStore, type HistoryChange } from './history/history-store.ts'
import { LexiconStore } from './lexicon/lexicon-store.ts'
import type { MemoryLink, OpenMemory } from './memory-link.ts'
import { NotesInbox } from './notes-inbox.ts'
import { LiveSpool } from './queue/live-spool.ts'
import { OfflineQueueStore } from './queue/offline-queue-store.ts'
import { OfflineQueue, type QueuePorts } from './retry/offline-queue.ts'

/**
 * Extends QueuePorts because the same setup object is handed on to the offline queue as its ports.
 */
interface AccountSetup extends QueuePorts {
  /** Holds a folder for each account. */
  folder: string
  memory: MemoryLink
  historyCipher: () => Promise<HistoryCipher | null>
  sendUsage: (items: DictationUsageItem[]) => Promise<void>
  onHistoryChanged: () => void
}

/** Everything of dictation that belongs to one signed-in user; it closes when `signal` is aborted. */
export class DictationAccount {
  readonly signal: AbortSignal
  readonly spool: LiveSpool
  readonly lexicon: LexiconStore
  readonly inbox: NotesInbox
  readonly queue: OfflineQueue
  readonly usage: UsageBatcher
  /** Resolves once the history is open, or known to be unavailable. */
  readonly opened: Promise<void>
  history: DictationHistoryStore | null = null
  readonly #setup: AccountSetup
  readonly #memory: () => OpenMemory | null

  constructor(userId: string, signal: AbortSignal, setup: AccountSetup) {
    const { memory } = setup
    const folder = join(setup.folder, fileId(userId))
    // With recursive set, a folder that already exists is no error. The mode gives access to the
    // owner alone.
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    this.signal = signal
    this.#setup = setup
    this.#memory = () => (signal.aborted ? null : memory.get(userId))
    this.inbox = new NotesInbox(folder, () => memory.whenOpen(userId))
    this.spool = new LiveSpool(folder, userId)
    this.lexicon = new LexiconStore(folder, this.#memory, memory.knownNames)
    this.queue = new OfflineQueue(new OfflineQueueStore(folder), this, setup)
    // Usage still batched at the abort is dropped: the sender resolves without calling sendUsage.
    this.usage = new UsageBatcher(async items => (signal.aborted ? undefined : setup.sendUsage(items)))
    signal.addEventListener('abort', () => {
      this.history?.close()
      this.history = null
    })

    // The catch makes opened resolve even after a failure, so the queue still loads and joinMemory
    // still goes on, with history left null.
    this.opened = this.#openHistory(folder).catch(error =>
      logError('dictation', 'history open failed', error),
    )
    inBackground('dictation', 'offline queue recovery failed', () =>
      this.opened.then(() => this.queue.load()),
    )
  }

  purgeHistory(): void {
    inBackground('dictation', 'history purge failed', () =>
      this.history?.purge(this.#setup.settings().historyRetentionDays),
    )
  }

  onRemoteApplied(kinds: readonly string[]): void {
    if (kinds.includes('dictionary'))
      inBackground('dictation', 'lexicon reload failed', () => this.lexicon.reload())
    if (kinds.includes('dictation')) this.#reconcileSyncedHistory()
  }

  async #openHistory(folder: string): Promise<void> {
    const cipher = await this.#setup.historyCipher()
    // The abort can come while the key loads. Its listener has then already run, and a store
    // opened now would never be closed.
    if (this.signal.aborted) return
    // A packaged build without a cipher leaves history null; an unpackaged one opens the store
    // with a null cipher.
    if (!cipher && packaged) return logError('dictation', 'history unavailable without its key')
    this.history = new DictationHistoryStore(folder, cipher, change => this.#onHistoryChange(change))
    this.purgeHistory()
    this.#setup.onHistoryChanged()
  }

  /** Catches up with the memory once that has opened. */
  async joinMemory(): Promise<void> {
    await this.opened
    // The account may have closed, or the memory may not be open, by the time the wait ends.
    if (!this.#memory()) return
    inBackground('dictation', 'lexicon adopt failed', () => this.lexicon.adopt())
    inBackground('dictation', 'waiting notes could not be saved', () => this.inbox.drainInbox())
    this.#reconcileSyncedHistory()
    if (this.#setup.settings().enabled) this.lexicon.refreshPeople()
  }

  #onHistoryChange(change: HistoryChange): void {
    inBackground('dictation', 'history mirror failed', () => {
      const memory = this.#memory()
      // The memory is told of a local change only if the mirror reports that it wrote something.
      if (memory && this.history && mirrorHistory(memory.db, this.history, change)) memory.noteLocalChange()
    })
    this.#setup.onHistoryChanged()
  }

  #reconcileSyncedHistory(): void {
    inBackground('dictation', 'history reconcile failed', () => {
      const memory = this.#memory()
      if (!memory || !this.history) return
      // The cutoff uses the same retention setting as purgeHistory, so both work from one limit.
      const cutoff = retentionCutoff(Date.now(), this.#setup.settings().historyRetentionDays)
      const { pushed, deleted, pulled, removed } = reconcileHistory(memory.db, this.history, cutoff)
      // The two directions are announced apart: with 2 pushed and 0 pulled, only the memory is
      // notified and the history view isn't refreshed.
      if (pushed || deleted) memory.noteLocalChange()
      if (pulled || removed) this.#setup.onHistoryChanged()
    })
  }
}
