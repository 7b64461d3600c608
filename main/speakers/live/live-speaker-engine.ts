/*
 * The engine passes a meeting's audio to a helper process and emits the speaker runs that come
 * back. A helper may be started ahead of the meeting and is then reused; if the model isn't
 * installed, the audio is kept in memory and fed in order once the download ends. The state goes
 * from starting to on when the helper is ready, to failed when anything breaks, and to off at the
 * end. Work that waits compares its meeting with the current one afterwards, since another may
 * have begun meanwhile.
 */
import { EventEmitter } from 'node:events'
import type { AudioBatch } from '../../../common/sound/pcm.ts'
import { inBackground } from '../../basics/in-background.ts'
import { BYTES_PER_SECOND, downmixToMono } from '../../speech/pcm.ts'
import { percentile } from '../../speech/percentile.ts'
import type { EngineState } from '../../speech/speaker-labeler.ts'
import type { HelperCommand } from './engine-kind.ts'
import { HelperProcess } from './helper-process.ts'
import type { SpeakerModelInstaller } from './model-installer.ts'
import type { ServerSwitch } from './server-switch.ts'
import type { SpeakerRun } from './speaker-timeline.ts'

/**
 * Seconds of audio kept in memory during a download: 1800 s is the 30 minutes named in the failure
 * message.
 */
const MAX_KEPT_SEC = 1800
const STOP_WAIT_MS = 10_000
/**
 * A short pause after a meeting before the model is loaded again for the next one.
 */
const REWARM_MS = 1500
const CAUGHT_UP_MS = 2000

export interface LiveEngineDeps {
  isSwitchedOn: () => boolean
  serverSwitch: Pick<ServerSwitch, 'isOn' | 'refresh'>
  installer: Pick<SpeakerModelInstaller, 'ready' | 'ensure' | 'state'>
  /**
   * Null means that this computer has no helper, which keeps the engine off.
   */
  command: () => HelperCommand | null
}

interface Meeting {
  startedAt: number
  /**
   * Seconds of audio received so far, kept or written; the lag of the labels is measured against
   * it.
   */
  fedSec: number
  /** The audio from the start, while the model downloads. */
  kept: Uint8Array[] | null
  hasLabel: boolean
  lags: number[]
}

/** Tells, on this computer and while the meeting runs, who speaks when. When it fails, the service's labels stay. */
export class LiveSpeakerEngine extends EventEmitter<{
  state: [EngineState]
  runs: [SpeakerRun[], until: number]
}> {
  readonly #deps: LiveEngineDeps
  #state: EngineState = 'off'
  #helper: HelperProcess | null = null
  /**
   * The object itself identifies the meeting: callbacks compare it to find out whether theirs is
   * still running.
   */
  #meeting: Meeting | null = null
  #rewarm: NodeJS.Timeout | undefined

  constructor(deps: LiveEngineDeps) {
    super()
    this.#deps = deps
  }

  /** Loads the model ahead of a meeting. */
  async prewarm(reason: string): Promise<void> {
    await this.#deps.serverSwitch.refresh()
    // A meeting may have started during the refresh, and its helper must be left alone.
    if (this.#meeting) return
    // A helper loaded earlier is also ended when the engine has been switched off since.
    if (this.#whyOff()) this.#killHelper()
    else if (!this.#helper && this.#deps.installer.ready()) {
      console.log(`[LiveSpeakers] prewarm (${reason})`)
      this.#spawnHelper()
    }
  }

  start(): EngineState {
    // A prewarm still pending from the last meeting is not needed now, as this start loads the
    // model itself if necessary.
    clearTimeout(this.#rewarm)
    if (this.#meeting) this.abandon()
    const whyOff = this.#whyOff()
    if (whyOff) {
      console.log(`[LiveSpeakers] off (${whyOff})`)
      // This also ends a helper that was prewarmed before the engine was switched off.
      this.abandon()
      return 'off'
    }
    const meeting: Meeting = { startedAt: Date.now(), fedSec: 0, kept: null, hasLabel: false, lags: [] }
    this.#meeting = meeting
    if (this.#deps.installer.ready()) {
      const warm = this.#helper?.isReady ? 'model already loaded' : 'model still loading (prewarm)'
      console.log(`[LiveSpeakers] meeting start: ${this.#helper ? warm : 'cold start'}`)
      if (!this.#helper) this.#spawnHelper()
    } else {
      console.log(
        '[LiveSpeakers] meeting start: model not on this computer yet; keeping the audio from the start for it',
      )
      this.#killHelper()
      // An array instead of null makes feed collect the audio rather than write it.
      meeting.kept = []
      void this.#deps.installer.ensure().then(isInstalled => this.#attachModel(meeting, isInstalled))
    }
    // A prewarmed helper that is ready skips the starting state.
    this.#setState(this.#helper?.isReady ? 'on' : 'starting')
    return this.#state
  }

  feed(batch: AudioBatch): void {
    const meeting = this.#meeting
    // After a failure audio is dropped, as no helper is left to take it.
    if (!meeting || this.#state === 'failed') return
    const { bytes } = downmixToMono(batch)
    meeting.fedSec += bytes.length / BYTES_PER_SECOND
    if (!meeting.kept) this.#helper?.write(bytes)
    else if (meeting.fedSec <= MAX_KEPT_SEC) meeting.kept.push(bytes)
    else this.#fail('model still downloading after 30 minutes of meeting')
  }

  /** The last runs are emitted before this resolves. */
  async stop(waitMs = STOP_WAIT_MS): Promise<void> {
    // Without a meeting there is nothing to finish, and a prewarmed helper stays loaded.
    const meeting = this.#meeting
    if (!meeting) return
    await this.#helper?.finish(waitMs)
    // If the meeting was abandoned or replaced during the wait, going on would end the helper of
    // the new one.
    if (meeting !== this.#meeting) return
    if (meeting.lags.length)
      console.log(`[LiveSpeakers] label lag behind fed audio ms ${spread(meeting.lags)}`)
    this.abandon()
    const prewarm = () => inBackground('speakers', 'prewarm failed', () => this.prewarm('after meeting'))
    // The timer is unreferenced, so it doesn't keep the process alive on its own.
    this.#rewarm = setTimeout(prewarm, REWARM_MS).unref()
  }

  /** Ends the meeting without waiting. */
  abandon(): void {
    this.#killHelper()
    // The meeting is cleared before the state is emitted, so listeners that react to off find it
    // already over.
    this.#meeting = null
    this.#setState('off')
  }

  #whyOff(): string | null {
    const { isSwitchedOn, serverSwitch, command } = this.#deps
    if (!isSwitchedOn()) return 'flag off'
    if (!serverSwitch.isOn()) return 'server switch off'
    return command() ? null : 'no helper for this computer'
  }

  #attachModel(meeting: Meeting, isInstalled: boolean): void {
    const { kept } = meeting
    // The download can outlast its meeting, or the meeting can fail first, which also clears the
    // kept audio. In both cases the model isn't attached.
    if (meeting !== this.#meeting || !kept) return
    if (!isInstalled) {
      this.#fail(`model ${this.#deps.installer.state}`)
      return
    }
    // From here on feed writes directly. Everything below runs without a pause, so new audio can't
    // slip in ahead of the kept audio.
    meeting.kept = null
    console.log(
      `[LiveSpeakers] model arrived ${Date.now() - meeting.startedAt} ms into the meeting; feeding the ${meeting.fedSec.toFixed(1)} s of audio kept from the start`,
    )
    this.#spawnHelper()
    for (const audio of kept) this.#helper?.write(audio)
  }

  #spawnHelper(): void {
    const command = this.#deps.command()
    this.#helper =
      command &&
      new HelperProcess(command, {
        // During a prewarm there is no meeting, and the state stays off although the model is
        // loaded.
        ready: () => this.#meeting && this.#setState('on'),
        runs: (runs, until) => this.#takeRuns(runs, until),
        failed: reason => this.#fail(reason),
      })
  }

  #takeRuns(runs: SpeakerRun[], until: number): void {
    const meeting = this.#meeting
    if (!meeting) return
    if (runs.length && !meeting.hasLabel) {
      meeting.hasLabel = true
      console.log(`[LiveSpeakers] first label ${Date.now() - meeting.startedAt} ms after the meeting started`)
    }
    // With 12.5 s fed and labels up to 11 s the lag is 1500 ms. Labels that reach past the fed
    // audio count as 0.
    const lagMs = Math.max(0, meeting.fedSec - until) * 1000
    // catching up with the audio from before the model was loaded is no lag
    if (meeting.lags.length || lagMs < CAUGHT_UP_MS) meeting.lags.push(lagMs)
    this.emit('runs', runs, until)
  }

  /**
   * A failed prewarm is just logged and leaves the state as it was, so the next meeting can try
   * again. In a meeting the state stays failed until the meeting ends.
   */
  #fail(reason: string): void {
    this.#killHelper()
    console.warn(
      `[LiveSpeakers] ${this.#meeting ? 'failed, using the transcription labels' : 'prewarm failed'}: ${reason}`,
    )
    if (!this.#meeting) return
    this.#meeting.kept = null
    this.#setState('failed')
  }

  #killHelper(): void {
    this.#helper?.kill()
    this.#helper = null
  }

  /**
   * Listeners hear of real changes only; setting the same state again emits nothing.
   */
  #setState(state: EngineState): void {
    if (state === this.#state) return
    this.#state = state
    this.emit('state', state)
  }
}

export function spread(values: number[]): string {
  return `p50=${percentile(values, 0.5)} p90=${percentile(values, 0.9)} n=${values.length}`
}
