/*
 * Carries one meeting's final lines and speaker names to the backend as a small state machine.
 * Calls from outside just change the queue, the speaker list or the stop flag and set a timer;
 * when it fires, a run makes one step (open a session, send speakers, send a batch or heartbeat)
 * and works out the next wake-up. The busy flag keeps steps from overlapping, and the stop flag
 * hands over to a last flush that ends the session. Replies decide the phase: failures back off, a
 * lost session is reopened, and a refusal ends relaying for the meeting.
 */
import { messageOf } from '../../../common/values.ts'
import { LineQueue, type RelayLine } from './line-queue.ts'
import { clampSpeakerId, RELAY_LIMITS as LIMITS } from './relay-limits.ts'
import { logRelay, postToRelay, type RelayDeps, type RelayReply } from './relay-requests.ts'

const MAX_RESTARTS_IN_A_ROW = 2
/**
 * A flush request begun just before the deadline still gets this long: with 50 ms left, it has
 * 200.
 */
const MIN_FLUSH_REQUEST_MS = 200

/** "off": the account doesn't relay, asked again later. "stopped": refused. "idle": began signed out. */
type RelayPhase = 'starting' | 'live' | 'off' | 'stopped' | 'idle' | 'done'

export interface RelayStart {
  meetingId: string
  startedAt: string
}

interface RelaySpeaker {
  id: number
  label: string
  isSelf?: boolean
}

/**
 * Relays the final lines of one meeting. Every method returns at once: all requests are made from one timer,
 * one step at a time, so a backend that hangs never delays the recording.
 */
export class LiveRelay {
  readonly #deps: RelayDeps
  readonly #options: RelayStart
  readonly #queue = new LineQueue()
  readonly #startedMs = Date.now()
  #phase: RelayPhase = 'starting'
  /**
   * Tells a meeting that began signed out, which goes idle for good, from one whose sign-in was
   * lost later.
   */
  #everStarted = false
  #sessionId: string | null = null
  #busy = false
  #stopRequested = false
  #timer: NodeJS.Timeout | undefined
  /**
   * Infinity means that no wake-up is pending.
   */
  #timerAt = Infinity
  #failures = 0
  #backoffUntil = 0
  #lastSentAt = 0
  #nextStartAt = 0
  /**
   * Back to zero only when a batch or heartbeat is delivered. A successful start doesn't reset it,
   * or a backend that opens sessions and then loses them would be asked without end.
   */
  #restartStreak = 0
  #speakers: RelaySpeaker[] = []
  /** Null while the backend has the current list. */
  #speakersDueAt: number | null = null
  readonly #selfIds = new Set<number>()

  constructor(deps: RelayDeps, options: RelayStart) {
    this.#deps = deps
    this.#options = options
  }

  start(): void {
    this.#scheduleAt(0)
  }

  /**
   * Lines are kept while the session is still being opened. The queue is asked last because it
   * remembers the id of what it accepts.
   */
  push(line: RelayLine): void {
    if (this.#stopRequested || !['starting', 'live'].includes(this.#phase) || !this.#queue.add(line)) return
    if (line.isSelf) this.#selfIds.add(clampSpeakerId(line.speakerId))
    this.#scheduleAt(LIMITS.BATCH_INTERVAL_MS)
  }

  setSpeakers(given: RelaySpeaker[]): void {
    const speakers = given.slice(0, LIMITS.MAX_SPEAKERS).map(({ id, label, isSelf }) => ({
      id: clampSpeakerId(id),
      label: String(label ?? '').slice(0, LIMITS.MAX_LABEL_CHARS),
      isSelf: Boolean(isSelf),
    }))
    // A change of isSelf alone doesn't count as a new list.
    const signature = (list: RelaySpeaker[]) => list.map(({ id, label }) => `${id}:${label}`).join('|')
    if (this.#stopRequested || signature(speakers) === signature(this.#speakers)) return
    this.#speakers = speakers
    // Each change moves the due time back, though not the timer. A run that comes too early finds
    // nothing due and schedules itself again.
    this.#speakersDueAt = Date.now() + LIMITS.SPEAKER_DEBOUNCE_MS
    if (this.#isLive()) this.#scheduleAt(LIMITS.SPEAKER_DEBOUNCE_MS)
  }

  /** The final flush goes on in the background. */
  stop(): void {
    if (this.#stopRequested) return
    this.#stopRequested = true
    clearTimeout(this.#timer)
    // When a step is under way, its run sees the flag afterwards and finishes, so the flush
    // happens once.
    if (!this.#busy) void this.#finish()
  }

  isPaused = (): boolean => this.#failures >= LIMITS.PAUSED_AFTER_FAILURES

  #isLive(): boolean {
    return this.#phase === 'live'
  }

  /** A pending wake-up only ever moves earlier. */
  #scheduleAt(delayMs: number): void {
    if (this.#stopRequested || ['done', 'stopped', 'idle'].includes(this.#phase)) return
    // Backoff outranks any requested delay, so new lines can't cut a wait short.
    const target = Math.max(Date.now() + Math.max(0, delayMs), this.#backoffUntil)
    if (this.#timerAt <= target) return
    clearTimeout(this.#timer)
    this.#timerAt = target
    // Unreferenced, so a waiting relay doesn't keep the process alive.
    this.#timer = setTimeout(() => void this.#run(), target - Date.now()).unref()
  }

  async #run(): Promise<void> {
    // This timer has fired; left in place, its past time would make later scheduling look
    // unnecessary.
    this.#timerAt = Infinity
    if (this.#busy || this.#stopRequested) return
    this.#busy = true
    if (Date.now() - this.#startedMs > LIMITS.MAX_RELAY_AGE_MS) this.#stopRequested = true
    else if (Date.now() >= this.#backoffUntil)
      await this.#step().catch(error => logRelay(`step failed: ${messageOf(error)}`))
    this.#busy = false
    if (this.#stopRequested) await this.#finish()
    else this.#reschedule()
  }

  async #step(): Promise<void> {
    if (this.#phase === 'starting' || (this.#phase === 'off' && Date.now() >= this.#nextStartAt))
      return this.#doStart()
    // Sending speakers can lose the session or start a backoff, which is why both are checked
    // again before lines go.
    if (this.#isLive() && Date.now() >= (this.#speakersDueAt ?? Infinity)) await this.#sendSpeakers()
    if (!this.#isLive() || Date.now() < this.#backoffUntil) return
    // an empty batch is the heartbeat
    if (this.#queue.size > 0 || Date.now() - this.#lastSentAt >= LIMITS.HEARTBEAT_MS) await this.#sendLines()
  }

  #reschedule(): void {
    const now = Date.now()
    // After a failure the delay is zero and scheduling raises it to the end of the backoff.
    // Otherwise leftover lines wait one batch interval.
    const base = now + (this.#failures > 0 ? 0 : LIMITS.BATCH_INTERVAL_MS)
    const whenLive = Math.min(
      this.#speakersDueAt ?? Infinity,
      this.#queue.size > 0 ? base : Infinity,
      this.#lastSentAt + LIMITS.HEARTBEAT_MS,
    )
    const other = this.#phase === 'off' ? this.#nextStartAt : base
    this.#scheduleAt((this.#isLive() ? whenLive : other) - now)
  }

  async #doStart(): Promise<void> {
    // names travel in the clear, so none goes before the backend has said that the account relays
    const named = this.#isLive() ? this.#speakers : null
    const reply = await postToRelay(this.#deps, 'start', {
      ...this.#options,
      source: 'desktop',
      speakers: this.#withSelfFlags(named ?? []),
    })
    const { status, body } = reply
    if (reply.isSignedOut && !this.#everStarted) return this.#leave('idle')
    if ([400, 403, 413].includes(status)) return this.#halt(`start answered ${status}`)
    // The phase stays as it was: a first start is tried again with its queue intact, and a failed
    // reopening still counts as live.
    if (status !== 200) return this.#failure(reply)
    this.#everStarted = true
    this.#success()
    if (body.enabled !== true || typeof body.sessionId !== 'string') return this.#goOff()
    this.#sessionId = body.sessionId
    this.#phase = 'live'
    // Compared by identity, since the list may have been replaced during the request. A list that
    // the start didn't carry is due at once.
    this.#speakersDueAt = named === this.#speakers || this.#speakers.length === 0 ? null : Date.now()
  }

  /** Returns whether the batch was delivered. */
  async #sendLines(deadline?: number): Promise<boolean> {
    const lines = this.#queue.nextBatch()
    const timeoutMs = deadline && Math.max(MIN_FLUSH_REQUEST_MS, deadline - Date.now())
    const reply = await postToRelay(this.#deps, 'lines', { sessionId: this.#sessionId, lines }, timeoutMs)
    if (reply.status === 200 && reply.body.enabled !== false) {
      this.#queue.delivered(lines)
      this.#restartStreak = 0
      this.#success()
      return true
    }
    // a refused heartbeat has nothing to drop, and would be sent again at once
    if (reply.status === 400 && lines.length) {
      logRelay('a batch was refused as invalid and dropped')
      this.#queue.remove(lines)
      // The backend did answer, so the next heartbeat is counted from here, without a backoff.
      this.#lastSentAt = Date.now()
    } else if (reply.status === 413 && lines.length) {
      this.#queue.tooLarge(lines)
      this.#lastSentAt = Date.now()
    } else if ((await this.#handleError(reply)) && !deadline) await this.#sendLines()
    // Also after a successful resend. Only the final flush reads the result, and it doesn't resend
    // here.
    return false
  }

  async #sendSpeakers(): Promise<void> {
    const sent = this.#speakers
    const reply = await postToRelay(this.#deps, 'speakers', {
      sessionId: this.#sessionId,
      speakers: this.#withSelfFlags(sent),
    })
    const isTaken = reply.status === 200 && reply.body.enabled !== false
    if (isTaken) this.#success()
    // An invalid or oversized list is given up, as it would be refused again. After other failures
    // it stays due and is retried, unless a reopened session has already carried it.
    if (!isTaken && reply.status !== 400 && reply.status !== 413) await this.#handleError(reply)
    else if (sent === this.#speakers) this.#speakersDueAt = null
  }

  /** Returns true when a new session is open and the request is worth sending again. */
  async #handleError(reply: RelayReply): Promise<boolean> {
    const { status, body } = reply
    if ([404, 409].includes(status) && this.#restartStreak < MAX_RESTARTS_IN_A_ROW) {
      this.#restartStreak++
      await this.#doStart()
      // Being live isn't enough, because a failed start leaves the phase live with the old
      // session.
      return this.#isLive() && this.#failures === 0
    }
    // Callers pass on a 200 only when it says that relaying is disabled.
    if (status === 200) this.#goOff()
    else if ([403, 410].includes(status)) this.#halt(`answered ${status}`)
    else if (status === 429 && body.error === 'session_full') this.#halt('session full')
    else this.#failure(reply)
    // after the wait a new session is tried again; the old one won't come back
    if ([404, 409].includes(status)) this.#restartStreak = MAX_RESTARTS_IN_A_ROW - 1
    return false
  }

  async #finish(): Promise<void> {
    this.#busy = true
    const deadline = Date.now() + LIMITS.FINAL_FLUSH_MS
    try {
      // A meeting stopped before its session opened gets one more attempt, even during a backoff,
      // so its queued lines have a chance.
      if (this.#phase === 'starting') await this.#doStart()
      while (
        this.#isLive() &&
        this.#queue.size > 0 &&
        Date.now() < deadline &&
        (await this.#sendLines(deadline))
      );
      // Has its own time allowance, so a flush that used up the deadline can still close the
      // session.
      if (this.#isLive())
        await postToRelay(this.#deps, 'end', { sessionId: this.#sessionId }, LIMITS.FINAL_FLUSH_MS)
    } catch (error) {
      logRelay(`finish failed: ${messageOf(error)}`)
    }
    this.#leave('done')
  }

  #withSelfFlags(speakers: RelaySpeaker[]): RelaySpeaker[] {
    // Merged at sending time, so lines that came in after the list was set count too.
    return speakers.map(speaker => ({ ...speaker, isSelf: speaker.isSelf || this.#selfIds.has(speaker.id) }))
  }

  #success(): void {
    this.#failures = 0
    this.#backoffUntil = 0
    this.#lastSentAt = Date.now()
  }

  #failure({ retryAfterMs }: RelayReply): void {
    // The exponent is read before it is raised: the first failure waits one base delay, the second
    // two, the third four. The random part comes after the cap and can exceed it by up to a fifth.
    const delay = Math.min(LIMITS.BACKOFF_CAP_MS, LIMITS.BACKOFF_BASE_MS * 2 ** this.#failures++)
    this.#backoffUntil = Date.now() + Math.max(Math.round(delay * (1 + 0.2 * Math.random())), retryAfterMs)
    this.#queue.failed()
  }

  #goOff(): void {
    this.#leave('off')
    this.#nextStartAt = Date.now() + LIMITS.DISABLED_RECHECK_MS
  }

  #halt(reason: string): void {
    logRelay(`stopped for this meeting: ${reason}`)
    this.#leave('stopped')
  }

  #leave(phase: Exclude<RelayPhase, 'starting' | 'live'>): void {
    this.#phase = phase
    this.#sessionId = null
    // Waiting lines are lost, but their ids stay known to the queue, and the speaker list survives
    // for a later start.
    this.#queue.clear()
    clearTimeout(this.#timer)
    this.#timerAt = Infinity
  }
}
