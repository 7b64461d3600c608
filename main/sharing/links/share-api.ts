/*
 * Uploads, revokes and fetches share envelopes. Uploads and revocations go through the backend
 * client and are tied to the signal of an account scope, while fetching is a plain request that
 * needs no account. The first two throw on failure; fetchEnvelope returns the status, so that its
 * caller can tell a missing share from an expired one.
 */
import type { ShareEnvelope } from '../../../common/share.ts'
import { parseJson } from '../../../common/values.ts'
import type { BackendApi } from '../../accounts/backend-api.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { mainText } from '../../texts/main-text.ts'
import { shareBase } from './share-url.ts'

const REVOKE_TIMEOUT_MS = 15_000
const ENVELOPE_TIMEOUT_MS = 120_000
/** Many times the envelope of a meeting that lasted all day. */
const MAX_ENVELOPE_BYTES = 16 * 1024 * 1024

/** The backend's share routes. */
export class ShareApi {
  /** Where links point. */
  readonly base: string
  readonly #backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>

  constructor(webBase: string, backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>) {
    this.base = shareBase(webBase)
    this.#backend = backend
  }

  /** Never another account's: the backend's "not found" would then pass for a revocation. */
  async accessToken(scope: AccountScope): Promise<string> {
    const token = await this.#backend.getSupabaseBearer()
    // Checked after the wait, because the account may have changed while the token was on its way.
    scope.signal.throwIfAborted()
    return token
  }

  async postShareJson(scope: AccountScope, envelope: ShareEnvelope): Promise<void> {
    const response = await this.#backend.request('/api/share', {
      body: envelope,
      account: scope.signal,
      timeoutMs: ENVELOPE_TIMEOUT_MS,
    })
    // Read before the status is looked at, since both errors below depend on the text.
    const body = await response.text()
    if (response.ok) return
    if (response.status === 403 && body.includes('external_share_disabled'))
      throw new Error(mainText('errors.externalShareOff'))
    throw new Error(`Share upload failed (${response.status}): ${body.slice(0, 300)}`)
  }

  async revokeShare(scope: AccountScope, shareId: string): Promise<void> {
    const response = await this.#backend.request(`/api/share/${encodeURIComponent(shareId)}`, {
      method: 'DELETE',
      account: scope.signal,
      timeoutMs: REVOKE_TIMEOUT_MS,
    })
    // Nobody reads this body, and cancelling it lets go of the connection.
    await response.body?.cancel()
    // A 404 counts as success because the share is gone, which is what was wanted. Otherwise a
    // revocation whose first reply got lost would stay pending forever.
    if (!response.ok && response.status !== 404) throw new Error(`Share revoke failed (${response.status})`)
  }

  /** Without credentials. `body` is undefined when it is no JSON or too large. */
  async fetchEnvelope(shareId: string): Promise<{ ok: boolean; status: number; body: unknown }> {
    // The time limit covers reading the body as well, not just the wait for the headers.
    const response = await fetch(`${this.base}/api/share/${encodeURIComponent(shareId)}`, {
      headers: { 'Cache-Control': 'no-cache' },
      signal: AbortSignal.timeout(ENVELOPE_TIMEOUT_MS),
    })
    const { ok, status } = response
    const chunks: Uint8Array[] = []
    let size = 0
    for await (const chunk of response.body ?? []) {
      size += chunk.length
      // Counted while reading, so an oversized reply is dropped without being held in memory
      // whole. Exactly 16 MiB still passes.
      if (size > MAX_ENVELOPE_BYTES) return { ok, status, body: undefined }
      chunks.push(chunk)
    }
    // The chunks are joined before decoding, as a character of several bytes may be split between
    // two of them.
    return { ok, status, body: parseJson(Buffer.concat(chunks).toString()) }
  }
}
