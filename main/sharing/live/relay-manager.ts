/*
 * Runs at most one LiveRelay at a time and passes it speaker names, final transcript lines and the
 * stop. Calls that name a meeting go through #withRelay, which drops them unless that meeting is
 * the running one, so late calls for an earlier meeting change nothing. Context or lines given
 * before start are lost, not kept for later. status stands apart: it asks the backend for the
 * setting of the signed-in account and adds whether the current relay is paused.
 */
import type { LiveContext, LiveStatus } from '../../../bridge/live.ts'
import type { Utterance } from '../../../common/meeting.ts'
import { isRecord, messageOf } from '../../../common/values.ts'
import { LiveRelay, type RelayStart } from './live-relay.ts'
import { clampSpeakerId, RELAY_LIMITS } from './relay-limits.ts'
import { logRelay, type RelayDeps, tokenOrNull } from './relay-requests.ts'

interface Current {
  meetingId: string
  relay: LiveRelay
  inPerson: boolean
  /**
   * Keys are clamped ids, so a lookup must clamp its id too.
   */
  speakers: Map<number, string>
}

/** Owns the relay of the running meeting. Nothing here throws: the callers are in the middle of recording. */
export class LiveRelayManager {
  readonly #deps: RelayDeps
  readonly #userId: () => string | null
  #current: Current | null = null

  constructor(deps: RelayDeps, userId: () => string | null) {
    this.#deps = deps
    this.#userId = userId
  }

  start(options: RelayStart): void {
    this.stop()
    // a recording outlives a change of account, and must not reach the next account's assistant
    const owner = this.#userId()
    // The owner is compared after the await, so a change of account during the fetch also yields
    // null.
    const getToken = async () => {
      const token = await this.#deps.getToken()
      return this.#userId() === owner ? token : null
    }
    const relay = new LiveRelay({ ...this.#deps, getToken }, options)
    this.#current = { meetingId: options.meetingId, relay, inPerson: false, speakers: new Map() }
    relay.start()
  }

  setContext(meetingId: string, context: LiveContext): void {
    this.#withRelay(meetingId, 'setContext', current => {
      // Types are checked at run time: a field that is missing or malformed leaves the earlier
      // value standing.
      if (typeof context?.inPerson === 'boolean') current.inPerson = context.inPerson
      if (!Array.isArray(context?.speakers)) return
      // The whole map is replaced, so an empty list clears the names. If two ids clamp to the same
      // number, the later label wins.
      current.speakers = new Map(
        context.speakers.map(({ id, label }) => [clampSpeakerId(id), String(label ?? '')]),
      )
      current.relay.setSpeakers(context.speakers)
    })
  }

  pushUtterance(meetingId: string, line: Utterance): void {
    this.#withRelay(meetingId, 'push', ({ relay, inPerson, speakers }) => {
      if (!line.is_final) return
      const { speaker_id: speakerId, start, end, text } = line
      // An unknown speaker or an empty label becomes undefined. Channel 0 counts as the user only
      // while the meeting is not in person.
      relay.push({
        ...{ id: String(line.id), speakerId, start, end, text },
        speakerLabel:
          speakers.get(clampSpeakerId(speakerId))?.slice(0, RELAY_LIMITS.MAX_LABEL_CHARS) || undefined,
        isSelf: line.channel === 0 && !inPerson,
        language: line.language || undefined,
      })
    })
  }

  /** Without an id it stops whichever meeting is relayed. */
  stop(meetingId?: string | null): void {
    this.#withRelay(meetingId ?? this.#current?.meetingId, 'stop', ({ relay }) => {
      // Cleared before the relay stops, so an error in stop can't leave a dead relay as the
      // current one.
      this.#current = null
      relay.stop()
    })
  }

  async status(): Promise<LiveStatus> {
    const { backend, getToken } = this.#deps
    // Uses the plain token, not the one bound to a meeting's owner. A token that comes too late
    // also reads as signed out.
    const token = await tokenOrNull(getToken())
    if (!token) return { signedIn: false, enabled: false, state: 'signed-out' }
    const request = { method: 'GET', token, timeoutMs: RELAY_LIMITS.REQUEST_TIMEOUT_MS } as const
    const settings: unknown = await backend
      .request('/api/live/settings', request)
      .then(response => (response.ok ? response.json() : null))
      .catch(() => null)
    const enabled = isRecord(settings) && settings.enabled === true
    // Settings that could not be read count as paused: a failed answer gives null, hence enabled
    // false and state 'paused', not 'off'.
    const isPaused = !isRecord(settings) || this.#current?.relay.isPaused()
    return { signedIn: true, enabled, state: isPaused ? 'paused' : enabled ? 'on' : 'off' }
  }

  #withRelay(meetingId: string | undefined, operation: string, work: (current: Current) => void): void {
    try {
      if (this.#current && this.#current.meetingId === meetingId) work(this.#current)
    } catch (error) {
      logRelay(`${operation} failed: ${messageOf(error)}`)
    }
  }
}
