/*
 * Calls the backend's sync procedures and turns their loosely typed replies into records of a
 * fixed shape. Every call goes through one private method, which translates backend errors into
 * the two error classes here, so callers can tell sync that is switched off from a failure and see
 * whether another try makes sense. Fields that are absent or of the wrong type become null, empty
 * or a default instead of failing.
 */
import { fieldsOf, isRecord } from '../../../common/values.ts'
import { BackendError, type Tables } from '../../accounts/backend-client.ts'
import { BAD_ANSWER, UNREACHABLE } from '../../accounts/hosted-service.ts'
import { answerOf, SIGNED_OUT } from '../../accounts/hosted-tables.ts'
import type { ServerRecord, WireRecord } from './wire.ts'

/**
 * Also thrown by the pull and push loops for answers that they can't go on with. The status is 0
 * where no HTTP status belongs to the failure.
 */
export class SyncTransportError extends Error {
  override readonly name = 'SyncTransportError'
  readonly status: number
  readonly retryable: boolean

  constructor(message: string, status: number, retryable: boolean) {
    super(message)
    this.status = status
    this.retryable = retryable
  }
}

export class SyncDisabledError extends Error {
  override readonly name = 'SyncDisabledError'

  constructor() {
    super('memory_sync_disabled')
  }
}

type AcceptedRecord = Pick<ServerRecord, 'kind' | 'id' | 'server_seq' | 'updated_at'>

/** The backend's six procedures. It keeps no state and never retries. */
export class MemorySyncTransport {
  readonly #tables: Tables

  constructor(tables: Tables) {
    this.#tables = tables
  }

  async status(): Promise<{ syncEnabled: boolean; serverWorkerEnabled: boolean; cloud: boolean }> {
    const reply = fieldsOf(await this.#call('memory_sync_status', {}))
    return {
      syncEnabled: Boolean(reply.sync_enabled),
      serverWorkerEnabled: Boolean(reply.server_worker_enabled),
      cloud: Boolean(reply.cloud),
    }
  }

  /**
   * Asks for records after this number. The size and order of the page aren't checked here;
   * pullNew does that.
   */
  async pull(afterSeq: number, limit: number): Promise<ServerRecord[]> {
    return serverRecords(await this.#call('memory_pull', { p_after_seq: afterSeq, p_limit: limit }))
  }

  /** `rejected` has the server's own version of each refused record. */
  async push(
    records: WireRecord[],
    deviceId: string,
  ): Promise<{ accepted: AcceptedRecord[]; rejected: ServerRecord[] }> {
    const reply = fieldsOf(await this.#call('memory_push', { p_records: records, p_device_id: deviceId }))
    return { accepted: serverRecords(reply.accepted), rejected: serverRecords(reply.rejected) }
  }

  async lease(meetingId: string, contentHash: string, deviceId: string) {
    const reply = fieldsOf(
      await this.#call('memory_lease', {
        p_meeting_id: meetingId,
        p_content_hash: contentHash,
        p_device_id: deviceId,
      }),
    )
    return {
      granted: Boolean(reply.granted),
      owner: text(reply.owner),
      leaseUntil: text(reply.lease_until),
      reason: text(reply.reason),
    }
  }

  async leaseDone(meetingId: string, extractedHash: string, deviceId: string): Promise<void> {
    await this.#call('memory_lease_done', {
      p_meeting_id: meetingId,
      p_extracted_hash: extractedHash,
      p_device_id: deviceId,
    })
  }

  async leaseRelease(meetingId: string, deviceId: string): Promise<void> {
    await this.#call('memory_lease_release', { p_meeting_id: meetingId, p_device_id: deviceId })
  }

  async #call(procedure: string, args: object): Promise<unknown> {
    try {
      // The await is needed: without it a rejected promise would leave the method before the catch
      // could translate its error.
      return await answerOf(this.#tables.rpc(procedure, args))
    } catch (error) {
      throw error instanceof BackendError ? asSyncError(error) : error
    }
  }
}

/**
 * The order of the tests matters: the message about disabled sync counts whatever the status, and
 * the codes for being signed out or unreachable come before the status is judged. Of the rest,
 * 408, 429 and 500 upwards may be tried again: a 503 is retryable, a 400 isn't.
 */
function asSyncError({ message, code, status }: BackendError): Error {
  if (message.includes('memory_sync_disabled')) return new SyncDisabledError()
  if (code === SIGNED_OUT) return new SyncTransportError('signed_out', 0, false)
  if (code === UNREACHABLE || status === 0) return new SyncTransportError('network', 0, true)
  const retryable = status === 408 || status === 429 || status >= 500
  // For an unusable answer the message is made from the status, for example http_502.
  return new SyncTransportError(code === BAD_ANSWER ? `http_${status}` : message, status, retryable)
}

const text = (value: unknown) => (typeof value === 'string' ? value : null)

function serverRecords(list: unknown): ServerRecord[] {
  // Anything but a list counts as an empty one, and entries that aren't objects are left out. If
  // that empties both lists of a push, sendBatch stops with no_progress.
  return (Array.isArray(list) ? list.filter(isRecord) : []).map(record => ({
    kind: String(record.kind),
    id: String(record.id),
    // a big integer arrives as text
    server_seq: Number(record.server_seq) || 0,
    updated_at: text(record.updated_at) ?? '',
    deleted_at: text(record.deleted_at),
    device_id: text(record.device_id) ?? '',
    v: Number(record.v) || 1,
    enc_blob: text(record.enc_blob),
  }))
}
