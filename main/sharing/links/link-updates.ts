import { messageOf } from '../../../common/values.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import { Backoff } from '../../sync/backoff.ts'
import type { ShareService } from './share-service.ts'

/** Whoever corrects one line soon corrects the next. */
const SETTLED_MS = 3000

interface LinkUpdatesDeps {
  shares: Pick<ShareService, 'refreshShare'>
  recordings: Pick<RecordingService, 'getMeetingsList'>
  account: () => AccountScope
}

/** Has published links follow their meetings, so that nothing stays public which its owner took out. */
export class LinkUpdates {
  readonly #deps: LinkUpdatesDeps
  readonly #timers = new Map<string, NodeJS.Timeout>()
  readonly #failed = new Set<string>()
  #backoff = new Backoff()
  /** The account whose links were all compared with their meetings. */
  #comparedFor: AbortSignal | null = null

  constructor(deps: LinkUpdatesDeps) {
    this.#deps = deps
  }

  meetingChanged(meetingId: string): void {
    clearTimeout(this.#timers.get(meetingId))
    this.#timers.set(meetingId, setTimeout(() => void this.#update(meetingId), SETTLED_MS).unref())
  }

  /**
   * Call it when the backend can be reached. The first time it finds what changed while it couldn't, or right before
   * the application ended.
   */
  async catchUp(): Promise<void> {
    const { signal } = this.#deps.account()
    let ids = [...this.#failed]
    if (this.#comparedFor !== signal) {
      this.#comparedFor = signal
      ids = (await this.#deps.recordings.getMeetingsList()).map(({ id }) => id)
    } else if (!this.#backoff.canAttempt()) return
    for (const id of ids) if (!signal.aborted) await this.#update(id)
    if (this.#failed.size) this.#backoff.recordFailure()
    else this.#backoff.recordSuccess()
  }

  /** Doesn't wait for more changes. */
  async finish(): Promise<void> {
    await Promise.all([...this.#timers.keys()].map(id => this.#update(id)))
  }

  async #update(meetingId: string): Promise<void> {
    clearTimeout(this.#timers.get(meetingId))
    this.#timers.delete(meetingId)
    this.#failed.delete(meetingId)
    try {
      await this.#deps.shares.refreshShare(meetingId)
    } catch (error) {
      console.warn('[Share] a link is not up to date yet:', meetingId, messageOf(error))
      this.#failed.add(meetingId)
    }
  }
}
