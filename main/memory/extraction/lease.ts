import type { MemoryContext } from '../context/context.ts'
import { EXTRACT_AGAIN } from '../rows/meetings.ts'

/** Raise it when extraction changes so much that meetings are worth reading again. */
export const PIPELINE_VERSION = 1

const RENEW_AFTER_MS = 240_000

/** Without this the backend answers "done" to every device for as long as the transcript stays the same. */
export function reopenExtraction(ctx: MemoryContext, meetingId: string): Promise<void> {
  return ctx.leases.done(meetingId, EXTRACT_AGAIN)
}

/** The right of one of the account's devices to extract one version of a meeting. Without record sync it is always had. */
export class ExtractionLease {
  readonly #ctx: MemoryContext
  readonly #meetingId: string
  readonly #key: string
  #heldSince: number | null = null
  /** Why it was last refused: "done", "server", "offline"… */
  refusal: string | null = null

  constructor(ctx: MemoryContext, meetingId: string, contentHash: string) {
    this.#ctx = ctx
    this.#meetingId = meetingId
    this.#key = `${contentHash}|p${PIPELINE_VERSION}|x1`
  }

  async acquire(): Promise<boolean> {
    const answer = await this.#ctx.leases.acquire(this.#meetingId, this.#key)
    this.#heldSince = answer?.granted ? Date.now() : null
    this.refusal = answer && !answer.granted ? (answer.reason ?? 'held') : null
    return this.refusal === null
  }

  async renew(): Promise<boolean> {
    return this.#heldSince === null || this.acquire()
  }

  async renewIfDue(): Promise<boolean> {
    return Date.now() - (this.#heldSince ?? 0) <= RENEW_AFTER_MS || this.renew()
  }

  async done(): Promise<void> {
    if (this.#heldSince === null) return
    this.#heldSince = null
    await this.#ctx.leases.done(this.#meetingId, this.#key)
  }

  /** Never fails: a lease that isn't given back runs out. */
  async release(): Promise<void> {
    if (this.#heldSince === null) return
    this.#heldSince = null
    await this.#ctx.leases.release(this.#meetingId).catch(() => {})
  }
}
