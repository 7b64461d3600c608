import { type CompanyMe, type MemberMe, NOT_A_MEMBER, readMe } from '../../common/company/identity.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import type { CompanyTransport } from './transport.ts'

const RETRY_AFTER_MS = [5000, 15_000, 60_000, 300_000]

/** Who one account is in its company. At most one read is under way, and a failed one is not cached. */
export class CompanyIdentity {
  readonly #transport: CompanyTransport
  readonly #scope: AccountScope
  readonly #onChange: (me: CompanyMe) => void
  #me: CompanyMe | null = null
  /** `at` is when the request was sent. */
  #inflight: { at: number; answer: Promise<CompanyMe | null> } | null = null
  #latest: { at: number; me: CompanyMe } | null = null

  constructor(transport: CompanyTransport, scope: AccountScope, onChange: (me: CompanyMe) => void) {
    this.#transport = transport
    this.#scope = scope
    this.#onChange = onChange
  }

  /** As the pages show it; null for somebody outside, and while the backend has not answered once. */
  get knownMember(): MemberMe | null {
    return this.#me?.enterprise ? this.#me : null
  }

  async getMe(force = false): Promise<CompanyMe> {
    return (await this.getMeIfKnown(force)) ?? NOT_A_MEMBER
  }

  /** Null while the backend has not answered once. */
  async getMeIfKnown(force = false): Promise<CompanyMe | null> {
    if (!force && this.#me) return this.#me
    // a passing failure must not throw a member out of the company pages
    return (await (force ? this.refresh() : this.#read(0))) ?? this.#me
  }

  /**
   * For when it matters that roles, defaults and the membership itself change elsewhere. Asks again unless it was asked
   * at `since` or later. Null without an answer.
   */
  async refresh(since = Infinity): Promise<CompanyMe | null> {
    if (this.#latest && this.#latest.at >= since) return this.#latest.me
    const before = this.#me
    const me = await this.#read(since)
    if (me && JSON.stringify(me) !== JSON.stringify(before ?? NOT_A_MEMBER)) this.#onChange(me)
    return me
  }

  /** Reports the identity once it is known. Until then a member counts as none, so a failed read is retried. */
  async announce(attempt = 0): Promise<void> {
    const me = await this.getMeIfKnown()
    if (this.#scope.signal.aborted) return
    if (me || attempt === 0) this.#onChange(me ?? NOT_A_MEMBER)
    if (!me)
      setTimeout(
        () => void this.announce(attempt + 1),
        RETRY_AFTER_MS[attempt] ?? RETRY_AFTER_MS.at(-1),
      ).unref()
  }

  /** Shares the running request if it was sent at `since` or later. Null when there was no answer. */
  async #read(since: number): Promise<CompanyMe | null> {
    if (!this.#scope.userId) return NOT_A_MEMBER
    if (this.#inflight && this.#inflight.at < since) await this.#inflight.answer
    this.#inflight ??= this.#request()
    return this.#inflight.answer
  }

  #request() {
    const at = Date.now()
    const answer = this.#transport.request('/me', readMe).then(result => {
      this.#inflight = null
      if (this.#scope.signal.aborted) return null
      if (result.ok) this.#me = result.data
      const isOutsider =
        !result.ok && result.error !== 'unavailable' && (result.status === 403 || result.status === 404)
      if (isOutsider) this.#me = null
      const me = result.ok ? result.data : isOutsider ? NOT_A_MEMBER : null
      if (me) this.#latest = { at, me }
      return me
    })
    return { at, answer }
  }
}
