/*
 * Posts named metrics and sign-in failure reports to the backend without making the caller wait:
 * neither public method hands back a promise, and a failed request is swallowed. A plain metric
 * goes straight out. One with a once marker first passes a lock and a marker file kept per user,
 * so it can be sent again until a report of it is accepted.
 */
import { join } from 'node:path'
import type { BackendApi } from '../accounts/backend-api.ts'
import type { DeviceContext } from '../accounts/device.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import { changeJsonFile, readJsonFile } from '../basics/atomic-file.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import { isAccepted, type Track, type TrackOptions } from './track.ts'

const TIMEOUT_MS = 4000

interface AnalyticsDeps {
  enabled: boolean
  userData: string
  account: () => AccountScope
  backend: Pick<BackendApi, 'request'>
  deviceContext: () => DeviceContext
}

/** Sends named metrics for the signed-in user. A report that fails is lost. */
export class AnalyticsClient {
  readonly #deps: AnalyticsDeps
  readonly #markerLock = new KeyedLock()

  constructor(deps: AnalyticsDeps) {
    this.#deps = deps
  }

  readonly track: Track = (metric, options = {}) => {
    if (!metric || !this.#deps.enabled) return
    // Read once per call and passed down, so a change of account during the request cannot mix one
    // user's marker file with another's signal.
    const scope = this.#deps.account()
    const sending = options.once ? this.#sendOnce(scope, metric, options) : this.#send(scope, metric, options)
    sending.catch(() => {})
  }

  reportAuthFailure(email: string, reason: string): void {
    const { enabled, backend, deviceContext } = this.#deps
    if (!email || !enabled) return
    const body = { email, reason: reason.slice(0, 200), context: deviceContext() }
    backend
      .request('/api/analytics/auth-failure', { token: null, body, timeoutMs: TIMEOUT_MS })
      .then(isAccepted)
      .catch(() => {})
  }

  #sendOnce(scope: AccountScope, metric: string, options: TrackOptions): Promise<void> {
    const file = join(this.#deps.userData, `analytics-once-${scope.userId ?? 'anon'}.json`)
    const marker = `${metric}:${options.once}`
    // The lock spans the read, the send and the write. Without it, two calls in quick succession
    // would both find the marker missing and both report.
    return this.#markerLock.run(file, async () => {
      // An unreadable file counts as holding no markers, so the metric is sent.
      const known = await readJsonFile(file, Array.isArray).catch(() => null)
      if (known?.includes(marker) || !(await this.#send(scope, metric, options))) return
      await changeJsonFile(file, Array.isArray, markers => [...(markers ?? []), marker], { compact: true })
    })
  }

  async #send(scope: AccountScope, metric: string, options: TrackOptions): Promise<boolean> {
    const { backend, deviceContext } = this.#deps
    const { properties = {}, value, valueCurrency } = options
    const body = {
      metric,
      properties,
      context: deviceContext(),
      value,
      valueCurrency: valueCurrency || undefined,
    }
    const request = { body, account: scope.signal, timeoutMs: TIMEOUT_MS }
    return isAccepted(await backend.request('/api/analytics/track', request))
  }
}
