/*
 * Asks the server which device may work on a meeting, and reports back when the work is done or
 * given up. Notices of finished work are kept in one meta row, as an object from meeting to lease
 * key, until the server has taken or finally refused them. Storing comes before sending, so a
 * notice that fails to get through is still there for deliverStoredNotices.
 */
import { fieldsOf, parseJson } from '../../../common/values.ts'
import type { LeasePort, LeaseResult } from '../../memory/context/context.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { deviceId, getMeta, setMeta } from '../../memory/db/meta.ts'
import { type MemorySyncTransport, SyncDisabledError, SyncTransportError } from './transport.ts'

/** Lets one of the account's devices extract a meeting, so that it is paid for and learned once. */
export class ExtractionLeases implements LeasePort {
  readonly #db: MemoryDb
  readonly #transport: MemorySyncTransport

  constructor(db: MemoryDb, transport: MemorySyncTransport) {
    this.#db = db
    this.#transport = transport
  }

  /**
   * Null means that the account has sync switched off. Every other failure counts as a refusal
   * with the reason "offline".
   */
  async acquire(meetingId: string, leaseKey: string): Promise<LeaseResult | null> {
    try {
      const { granted, owner, reason } = await this.#transport.lease(meetingId, leaseKey, deviceId(this.#db))
      return reason === 'sync_disabled' ? null : { granted, owner, reason }
    } catch (error) {
      return error instanceof SyncDisabledError ? null : { granted: false, owner: null, reason: 'offline' }
    }
  }

  async done(meetingId: string, leaseKey: string): Promise<void> {
    const { [meetingId]: _earlier, ...others } = this.#notices()
    this.#store({ ...others, [meetingId]: leaseKey })
    await this.#deliver(meetingId, leaseKey)
  }

  async release(meetingId: string): Promise<void> {
    if (this.#db.isOpen) await this.#transport.leaseRelease(meetingId, deviceId(this.#db)).catch(() => {})
  }

  async deliverStoredNotices(): Promise<void> {
    for (const [meetingId, leaseKey] of Object.entries(this.#notices()))
      await this.#deliver(meetingId, String(leaseKey))
  }

  async #deliver(meetingId: string, leaseKey: string): Promise<void> {
    // Success and an error that no retry can cure both settle the notice. After anything else it
    // stays stored.
    const isSettled = await this.#transport.leaseDone(meetingId, leaseKey, deviceId(this.#db)).then(
      () => true,
      error => error instanceof SyncTransportError && !error.retryable,
    )
    if (!isSettled || !this.#db.isOpen) return
    // read again: a later notice may have been stored meanwhile
    const { [meetingId]: stored, ...others } = this.#notices()
    // If done() stored key B while A was being sent, B must survive.
    if (stored === leaseKey) this.#store(others)
  }

  #notices(): Record<string, unknown> {
    const stored = parseJson(getMeta(this.#db, 'sync_lease_done') ?? '{}')
    return fieldsOf(stored)
  }

  #store(notices: Record<string, unknown>): void {
    setMeta(this.#db, 'sync_lease_done', JSON.stringify(notices))
  }
}
