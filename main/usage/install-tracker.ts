/*
 * Reports the stages of an installation to the backend and keeps its progress in a JSON file, so
 * that a restart continues where the last run stopped. The bootstrap step has to load or create
 * the record first, since without one nothing is sent or saved. Changes go through one method that
 * updates memory and then the file; reports go through another that adds the shared properties.
 * Completion closes the sign-in stages for good.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { BackendApi } from '../accounts/backend-api.ts'
import type { Device } from '../accounts/device.ts'
import type { InstallFunnel, SignInMethod } from '../accounts/sign-in/sign-in-reports.ts'
import { writePrivateFile } from '../basics/private-file.ts'
import { classifyAuthError } from './classify-auth-error.ts'
import { isDownloadId, type RecoveredDownloadId } from './download-id.ts'
import { isAccepted } from './track.ts'

const TIMEOUT_MS = 5000

interface InstallRecord {
  v: 1
  firstSeenAt: string
  /** The installation is older than this record. */
  preexisting: boolean
  launches: number
  downloadId: string | null
  idSource: RecoveredDownloadId['source'] | 'handoff'
  firstLaunchSent: boolean
  /** The funnel is over for good. */
  completed: boolean
}

interface InstallTrackerDeps {
  enabled: boolean
  isTestRun: boolean
  userData: string
  device: Pick<Device, 'backendDeviceId' | 'deviceContext'>
  backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>
  recoverDownloadId: () => Promise<RecoveredDownloadId>
}

/** Follows one installation from its first launch to its first sign-in. */
export class InstallTracker implements InstallFunnel {
  readonly #deps: InstallTrackerDeps
  readonly #file: string
  readonly #createdAt = Date.now()
  #record: InstallRecord | null = null
  #screenReported = false
  #lastMethod: SignInMethod | 'unknown' = 'unknown'
  /**
   * Counted per run. A failure carries the number of the latest start, so the two reports can be
   * paired.
   */
  #attempts = 0

  constructor(deps: InstallTrackerDeps) {
    this.#deps = deps
    this.#file = join(deps.userData, 'install-tracking.json')
  }

  /** Must run before anything asks for the device id, whose file marks an older installation. */
  bootstrap(): void {
    try {
      const stored = existsSync(this.#file) ? JSON.parse(readFileSync(this.#file, 'utf8')) : null
      // A record of another format version is replaced by a new one.
      this.#record = stored?.v === 1 ? stored : newRecord(this.#deps.userData)
    } catch {
      // With an unparsable file or an unreadable folder the record stays null, so this run reports
      // nothing and leaves the file as it is.
      return
    }
    this.#update({ launches: (this.#record?.launches ?? 0) + 1 })
  }

  async onLaunch(signedIn: boolean): Promise<void> {
    // Being signed in at launch ends the funnel without a report.
    if (signedIn && this.#isOpen) this.#update({ completed: true })
    if (signedIn || !this.#record || this.#record.preexisting || this.#record.firstLaunchSent) return
    const { downloadId, source, properties } = await this.#deps.recoverDownloadId()
    // The recovery takes time, and an id may have been adopted meanwhile; that one is kept.
    if (downloadId && !this.#record.downloadId) this.#update({ downloadId, idSource: source })
    // Marked only after acceptance, so a refused report is tried again at the next signed-out
    // launch.
    if (await this.#send('App First Launch', properties)) this.#update({ firstLaunchSent: true })
  }

  adoptHandoffDownloadId(id: string | null): void {
    // An id from the handoff replaces a recovered one, but not once the funnel is closed.
    if (this.#isOpen && isDownloadId(id) && id !== this.#record?.downloadId)
      this.#update({ downloadId: id, idSource: 'handoff' })
  }

  signInScreenShown(): void {
    if (!this.#screenReported && this.#isOpen) void this.#send('Sign-In Screen Shown')
    // Set even when nothing was sent, so the screen is reported at most once per run.
    this.#screenReported = true
  }

  signInStarted(method: SignInMethod): void {
    this.#lastMethod = method
    if (this.#isOpen) void this.#send('Sign-In Started', { method, attempt: ++this.#attempts })
  }

  signInFailed(method: SignInMethod, errorText: string): void {
    if (this.#isOpen)
      void this.#send('Sign-In Attempt Failed', {
        method,
        code: classifyAuthError(errorText),
        attempt: this.#attempts,
      })
  }

  async signInCompleted(): Promise<void> {
    if (!this.#isOpen) return
    // Closed before the first await, so a second call during the request returns at once. A
    // refused report is therefore not repeated.
    this.#update({ completed: true })
    // Without a token the report still goes out, just not tied to a user.
    const token = await this.#deps.backend.getSupabaseBearer().catch(() => null)
    await this.#send('Sign-In Completed', { method: this.#lastMethod }, token)
  }

  get #isOpen(): boolean {
    return this.#record !== null && !this.#record.completed
  }

  #update(change: Partial<InstallRecord>): void {
    if (!this.#record) return
    Object.assign(this.#record, change)
    try {
      writePrivateFile(this.#file, JSON.stringify(this.#record))
    } catch {
      // it holds for this launch
    }
  }

  async #send(metric: string, own: object = {}, token: string | null = null): Promise<boolean> {
    const { enabled, isTestRun, device, backend } = this.#deps
    // Returning false here also keeps the first launch from being marked as sent while reporting
    // is off.
    if (!enabled || !this.#record) return false
    const { preexisting, launches, downloadId, idSource } = this.#record
    // The stage's own properties are spread last and win over a shared one of the same name.
    const properties = {
      install_id: device.backendDeviceId(),
      fresh: !preexisting,
      launches,
      id_source: downloadId ? idSource : 'none',
      secs_since_launch: Math.round((Date.now() - this.#createdAt) / 1000),
      ...(downloadId ? { download_id: downloadId } : {}),
      ...(isTestRun ? { test: true } : {}),
      ...own,
    }
    const body = { metric, properties, context: device.deviceContext() }
    return backend
      .request('/api/analytics/install', { token, body, timeoutMs: TIMEOUT_MS })
      .then(isAccepted, () => false)
  }
}

function newRecord(userData: string): InstallRecord {
  // Any of these files shows earlier use. Such an installation starts out completed, so its
  // sign-ins are not reported as those of a new one.
  const preexisting = readdirSync(userData).some(name =>
    /^(?:device-id\.json$|meetings-index\.json$|analytics-once-)/.test(name),
  )
  return {
    v: 1,
    firstSeenAt: new Date().toISOString(),
    preexisting,
    launches: 0,
    downloadId: null,
    idSource: 'none',
    firstLaunchSent: false,
    completed: preexisting,
  }
}
