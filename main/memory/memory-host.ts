import { join } from 'node:path'
import type { MeetingEventKind } from '../../common/meeting.ts'
import { messageOf } from '../../common/values.ts'
import { type AccountScope, checkedAccountId } from '../basics/account-scope.ts'
import { logError, logErrorOnce } from '../basics/error-log.ts'
import { inBackground } from '../basics/in-background.ts'
import { CodedError } from '../basics/requests.ts'
import type { VaultManager } from '../identity/vault-manager.ts'
import { mainText } from '../texts/main-text.ts'
import type { MemoryService, MemoryServiceDeps } from './service/memory-service.ts'

export interface MemoryHostDeps
  extends Pick<MemoryServiceDeps, 'meetings' | 'llm' | 'push' | 'isRecording' | 'uiLanguage' | 'createSync'> {
  userData: string
  vault: VaultManager
}

/** One account's time with the host. */
interface Session {
  scope: AccountScope & { userId: string }
  opening?: Promise<void>
  /** Set as soon as there is a database to close. */
  service?: MemoryService
  isReady: boolean
  failure?: CodedError | null
  /** What happened in the library while the memory was still opening; null once that is over. */
  heldEvents: Array<[MeetingEventKind, string]> | null
}

const SQLITE_FULL = 13
/** Busy, read-only, failed to read or write, full, can't be opened: nothing is wrong with the file itself. */
const PASSING_ERRORS = [5, 8, 10, SQLITE_FULL, 14]
/** After such a failure, the next request opens the memory again. */
const OPEN_AGAIN_MS = 2000

/**
 * Follows the signed-in account and holds its open memory. The memory's code is loaded, and its database opened,
 * only when somebody asks for it or the application has started, so that neither delays the first frame.
 */
export class MemoryHost {
  readonly #deps: MemoryHostDeps
  readonly #openListeners: Array<(memory: MemoryService) => unknown> = []
  readonly #appliedListeners = new Set<(kinds: string[]) => unknown>()
  #session: Session | null = null
  #isStarted = false

  constructor(deps: MemoryHostDeps) {
    this.#deps = deps
  }

  followAccount({ userId, email, signal }: AccountScope): void {
    if (signal === this.#session?.scope.signal) return
    this.close()
    if (userId === null) return
    this.#session = { scope: { userId, email, signal }, isReady: false, heldEvents: [] }
    if (this.#isStarted) void this.whenOpen()
  }

  start(): void {
    this.#isStarted = true
    void this.whenOpen()
  }

  close(): void {
    const service = this.#session?.service
    this.#session = null
    inBackground('memory', 'close failed', () => service?.close())
  }

  /** Null while signed out, while it opens and when it couldn't be opened. */
  get(): MemoryService | null {
    return this.#session?.isReady ? (this.#session.service ?? null) : null
  }

  /** Why it couldn't be opened. */
  get failure(): CodedError | null {
    return this.#session?.failure ?? null
  }

  /** Never fails. */
  async whenOpen(): Promise<MemoryService | null> {
    const session = this.#session
    if (!session) return null
    session.opening ??= this.#open(session)
    await session.opening
    return this.get()
  }

  /** Hears of every memory that opens from now on. Its `signal` tells when it closes. */
  onOpen(listener: (memory: MemoryService) => unknown): void {
    this.#openListeners.push(listener)
  }

  /** Hears which kinds of record arrived from the account's other devices. */
  onRemoteApplied(listener: (kinds: string[]) => unknown): () => void {
    this.#appliedListeners.add(listener)
    return () => this.#appliedListeners.delete(listener)
  }

  onMeetingEvent(kind: MeetingEventKind, meetingId: string): void {
    this.#session?.heldEvents?.push([kind, meetingId])
    inBackground('memory', 'meeting event failed', () => this.get()?.onMeetingEvent(kind, meetingId))
  }

  /**
   * Runs a page's request on the memory of whoever is signed in now. Every failure has a code as its message, but one
   * to open the memory, which the user must hear of.
   */
  async guardedMemoryCall<T>(call: (memory: MemoryService) => T | Promise<T>): Promise<T> {
    const session = this.#session
    if (!session) throw coded('signed-out')
    const memory = await this.whenOpen()
    if (session === this.#session && this.failure) throw this.failure
    if (!memory || session !== this.#session) throw coded('not-ready')
    try {
      const answer = await call(memory)
      if (session === this.#session) return answer
    } catch (error) {
      if (session === this.#session) throw asRequestFailure(error)
    }
    throw coded('account-changed')
  }

  async #open(session: Session): Promise<void> {
    const { userData, vault, ...deps } = this.#deps
    const { scope } = session
    let file: string | undefined
    try {
      const { openMemoryDb, MemoryService, vaultBridge, resumeWork } = await import('./open-memory.ts')
      if (session !== this.#session) return
      file = join(userData, `memory-${checkedAccountId(scope.userId)}.sqlite`)
      const service = new MemoryService({
        ...deps,
        scope,
        db: openMemoryDb(file),
        identity: vault.identityStoreFor(scope),
        onRemoteApplied: kinds => {
          for (const listener of this.#appliedListeners)
            inBackground('memory', 'remote applied listener failed', () => listener(kinds))
        },
      })
      session.service = service
      await service.open()
      for (const event of session.heldEvents ?? []) service.onMeetingEvent(...event)
      resumeWork(service)
      service.start()
      session.isReady = true
      session.failure = null
      session.heldEvents = null
      vault.setMemoryBridge(vaultBridge(service))
      console.log('[Memory] ready')
      for (const listener of this.#openListeners)
        inBackground('memory', 'open listener failed', () => listener(service))
    } catch (error) {
      const { service } = session
      session.service = undefined
      inBackground('memory', 'close failed', () => service?.close())
      if (session !== this.#session) return
      console.error('[Memory] open failed:', messageOf(error))
      logError('memory', 'open failed', error)
      const code = passingFailure(error)
      session.failure = code
        ? coded(code)
        : file
          ? new CodedError('open_failed', mainText('errors.memoryNotOpened', { file }))
          : null
      if (!code) session.heldEvents = null
      else
        setTimeout(() => {
          session.opening = undefined
        }, OPEN_AGAIN_MS).unref()
    }
  }
}

function coded(code: string): CodedError {
  return new CodedError(code, code)
}

function passingFailure(error: unknown): 'disk_full' | 'folder_refused' | null {
  if (isDiskFull(error)) return 'disk_full'
  const { errcode = 0 } = (error ?? {}) as { errcode?: number }
  // the lowest byte tells the kind
  return PASSING_ERRORS.includes(errcode & 0xff) ? 'folder_refused' : null
}

function isDiskFull(error: unknown): boolean {
  const { errcode, code } = (error ?? {}) as { errcode?: number; code?: string }
  return errcode === SQLITE_FULL || code === 'ENOSPC'
}

function asRequestFailure(error: unknown): CodedError {
  if (error instanceof CodedError) return error
  const message = messageOf(error) || 'failed'
  if (message !== 'not-ready' && message !== 'account-changed') logErrorOnce('memory', 'ipc failed', error)
  return new CodedError(isDiskFull(error) ? 'disk_full' : message, message)
}
