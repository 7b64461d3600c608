import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingData, MeetingIndexEntry } from '../../../common/meeting.ts'
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import type { MemoryServiceSettings } from '../../../common/memory/status.ts'
import type { LlmClient } from '../../ai/llm-client.ts'
import type { Push } from '../../basics/push.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { NameResolver } from '../rows/names.ts'
import type { JobQueue } from './job-queue.ts'

/** One account's open memory. Every operation and job is a function that takes this first. */
export interface MemoryContext {
  readonly userId: string
  /** Closed when the account changes; any use then fails with "account-changed". */
  readonly db: MemoryDb
  /** Aborted just before the database closes, so a listener can still write. */
  readonly signal: AbortSignal
  readonly llm: Pick<LlmClient, 'complete' | 'stream' | 'embed'>
  readonly identity: MemoryIdentity
  /** `list` is cached for a moment. */
  readonly meetings: MeetingsProvider
  readonly jobs: JobQueue
  readonly leases: LeasePort
  readonly push: Push

  settings: Readonly<MemoryServiceSettings>
  /** The identity store's facts were copied into the database. */
  migrated: boolean
  /** The model service offers no embeddings; tried again at the next open. */
  embedUnavailable: boolean
  lastError: string | null

  lang(): MemoryLanguage
  /** The user's own name. */
  ownerDisplayName(): string | null
  names(): NameResolver
  readCtx(): ReadContext
  /** Tells every window that memories changed. After an edit by the user, the entities' summaries follow. */
  emitChanged(
    entityIds?: Iterable<string | null | undefined>,
    projectIds?: Iterable<string | null | undefined>,
  ): void
  /** Hears every `emitChanged`, to drop caches. */
  onChanged(listener: () => void): void
  /** Pushes the progress, at most every two seconds unless forced. */
  emitStatus(force?: boolean): void
  /** Asks record sync to send soon. */
  onLocalChange(): void
  /** After an absence, waits for what the account's other devices did meanwhile, if it can be had. */
  catchUp(): Promise<void>
}

/** Who the entities are. The identity store owns that; the database only has a copy. */
export interface MemoryIdentity {
  /** As of the last change. */
  readonly store: VaultStore
  /** Changes the store (source "manual" by default), then its copy. Writes a file: never call it in a transaction. */
  applyOps(ops: readonly VaultOp[], source?: string): Promise<VaultStore>
  /** Removes what the store's history and backups still tell of a deleted entity. */
  eraseTraces(entity: { id: string; names: readonly string[] }): Promise<void>
}

export interface MeetingsProvider {
  list(): Promise<MeetingIndexEntry[]>
  get(meetingId: string): Promise<MeetingData | null>
}

export interface LeaseResult {
  granted: boolean
  owner: string | null
  reason: string | null
}

/** Lets only one of the account's devices extract a meeting. */
export interface LeasePort {
  /** Null without record sync: go ahead. */
  acquire(meetingId: string, leaseKey: string): Promise<LeaseResult | null>
  done(meetingId: string, leaseKey: string): Promise<void>
  release(meetingId: string): Promise<void>
}

/** What read models take; made for each request. */
export interface ReadContext {
  db: MemoryDb
  names: NameResolver
  lang: MemoryLanguage
}

/** A module's own state (a cache, a runner) for each open memory: made on first use, gone with the memory. */
export function perMemory<T>(create: (ctx: MemoryContext) => T): (ctx: MemoryContext) => T {
  const states = new WeakMap<MemoryContext, T>()
  return ctx => {
    if (!states.has(ctx)) states.set(ctx, create(ctx))
    return states.get(ctx) as T
  }
}
