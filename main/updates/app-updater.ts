/*
 * Takes an update from the check through the download to the prompts that pages see.
 * checkForUpdates stores what it found, announces it and starts the download, whose events come
 * back from the supervisor through #report. Everything about a found update reaches pages through
 * #send, which also remembers it for current(). While a recording runs, #prompt parks the
 * announcements in #deferred, and onRecordingStopped releases them in their proper order.
 */
import type { UpdateEvent } from '../../bridge/updater.ts'
import { isRequiredUpdate } from '../../common/updates.ts'
import type { AutoUpdater, UpdateInfo } from '../../platform/updates/auto-updater.ts'
import type { Push } from '../basics/push.ts'
import { DownloadSupervisor, type StartAttempt, type SupervisorEvent } from './download-supervisor.ts'

const PROGRESS_EVERY_MS = 200

export interface AppUpdaterDeps {
  source: Pick<AutoUpdater, 'check' | 'download'>
  notify: Push
  isRecording: () => boolean
}

/** Finds and downloads updates, and holds every prompt back while a meeting is recorded. */
export class AppUpdater {
  readonly #deps: AppUpdaterDeps
  /**
   * At most one prompt per kind, the newest replacing an older one. A waiting 'available' also
   * serves as the sign that pages don't know of the update yet, which #report relies on.
   */
  readonly #deferred = new Map<'available' | 'downloaded', () => void>()
  /** What was sent last, for pages that open later. */
  readonly #sent: { available?: UpdateEvent; download?: UpdateEvent; downloaded?: UpdateEvent } = {}
  #update: UpdateInfo | null = null
  #run: Promise<void> | null = null
  #isDownloaded = false
  #lastProgressAt = 0

  constructor(deps: AppUpdaterDeps) {
    this.#deps = deps
  }

  get updateDownloaded(): boolean {
    return this.#isDownloaded
  }

  current(): UpdateEvent[] {
    const { available, download, downloaded } = this.#sent
    return [available, download, downloaded].filter(event => event !== undefined)
  }

  /**
   * Settles only after the download has ended, not when the check has its answer. A failed check
   * is logged without telling the page, and forgets any update found earlier.
   */
  async checkForUpdates(): Promise<void> {
    const { source, notify } = this.#deps
    try {
      this.#update = await source.check()
    } catch (error) {
      this.#update = null
      console.warn('[Updater] check failed:', error)
      return
    }
    if (!this.#update) return notify('updater:notAvailable')
    const { version, releaseNotes = null } = this.#update
    const required = isRequiredUpdate(this.#update)
    this.#prompt('available', () => this.#send({ type: 'available', version, releaseNotes, required }))
    await this.downloadUpdate()
  }

  /** Joins a download that is running. */
  async downloadUpdate(): Promise<void> {
    if (!this.#update || this.#isDownloaded) return
    // Callers that arrive during a download await the same promise. Clearing it at the end, even
    // after a failure, lets a later request start over with a fresh set of attempts.
    this.#run ??= this.#download(this.#update).finally(() => {
      this.#run = null
    })
    await this.#run
  }

  onRecordingStopped(): void {
    // The update has to be announced before the page hears that it was downloaded or has failed.
    this.#deferred.get('available')?.()
    this.#deferred.get('downloaded')?.()
    this.#deferred.clear()
  }

  async #download(update: UpdateInfo): Promise<void> {
    const { source } = this.#deps
    // Otherwise a page opened during this download could be shown the error of the previous one.
    delete this.#sent.download
    const startAttempt: StartAttempt = (attempt, signal, reportProgress) => {
      console.log(`[Updater] download attempt ${attempt}`)
      return source.download(update, signal, reportProgress)
    }
    const result = await new DownloadSupervisor(startAttempt, event => this.#report(event)).run()
    console.log(`[Updater] supervised download finished: ${result}`)
    // The supervisor's 'failed' event has already told the page, or queued the message.
    if (result === 'failed') return
    this.#isDownloaded = true
    this.#prompt('downloaded', () =>
      this.#send({ type: 'downloaded', version: update.version, required: isRequiredUpdate(update) }),
    )
  }

  #prompt(kind: 'available' | 'downloaded', send: () => void): void {
    if (!this.#deps.isRecording()) return send()
    this.#deferred.set(kind, send)
    console.log(
      `[Updater] update ${kind} — ${kind === 'downloaded' ? 'restart ' : ''}prompt deferred (recording active)`,
    )
  }

  #send(event: UpdateEvent): void {
    const { type, ...payload } = event
    // Progress, status and error share one slot, so a page that opens late gets just the latest of
    // them.
    this.#sent[type === 'available' || type === 'downloaded' ? type : 'download'] = event
    this.#deps.notify(`updater:${type}`, payload as never)
  }

  #report(event: SupervisorEvent): void {
    // a page that wasn't told of the update would raise its banner for these, in the middle of the meeting
    const send = (progress: UpdateEvent) => this.#deferred.has('available') || this.#send(progress)
    if (event.type === 'progress') {
      // Progress is passed on at most every 200 ms, except that 100 percent always gets through,
      // so the display can't stay stuck just short of the end.
      if (event.percent !== 100 && Date.now() - this.#lastProgressAt < PROGRESS_EVERY_MS) return
      this.#lastProgressAt = Date.now()
      send({
        type: 'progress',
        percent: event.percent ?? 0,
        transferred: event.transferred,
        total: event.total,
      })
    } else if (event.type === 'failed') {
      console.error(`[Updater] download failed after ${event.attempts} attempts:`, event.message)
      const tell = () => this.#send({ type: 'error', message: event.message })
      // The failure takes the slot of 'downloaded', which this run can't fill any more, and so
      // follows the announcement once the recording stops.
      if (this.#deferred.has('available')) this.#deferred.set('downloaded', tell)
      else tell()
    } else {
      const { type, attempt, maxAttempts } = event
      console.warn(
        event.type === 'stalled'
          ? `[Updater] download stalled on attempt ${attempt}/${maxAttempts}`
          : `[Updater] retrying download (attempt ${attempt}/${maxAttempts}) in ${event.delayMs} ms`,
      )
      send({ type: 'status', phase: type, attempt, maxAttempts })
    }
  }
}
