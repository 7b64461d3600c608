/*
 * Runs one recording: a sound graph feeds the lanes, the recorder and the level meters, while
 * microphone and system sound are opened and replaced around it. Starting waits for the lanes and
 * the microphone attempt, then sets everything going in one stretch. A timer writes levels and
 * sound problems to the meeting store, and device changes lead to a new microphone or a restart of
 * the system sound. Ending sets a flag that work still waiting checks when it continues, then
 * closes the sources before it collects the sound.
 */
import { withTimeout } from '../../common/timers.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { showToast } from '../kit/toast.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import type { TextKey } from '../texts/dictionary.ts'
import { translateNow } from '../texts/translate.ts'
import { DeviceWatch } from './device-watch.ts'
import { watchForFreeze } from './freeze-watch.ts'
import { LaneStream } from './lane-stream.ts'
import { micSilence, newSilenceWatch } from './levels/silence-watch.ts'
import { resetSpeechClock } from './levels/speech-clock.ts'
import { listDevices, Microphone } from './microphone.ts'
import { defaultOutputGroup, needsOtherMicrophone } from './microphone-choice.ts'
import { LiveMp3 } from './sound-files/live-mp3.ts'
import { analyserLevel, SoundGraph } from './sound-graph.ts'
import { ProblemWatch, type SoundSides, soundProblem } from './sound-problem.ts'
import { type RecordedSound, SoundRecorder } from './sound-recorder.ts'
import { SystemSound } from './system-sound.ts'

/** As often as the level bars look. A timer, unlike a frame, also comes while the window is minimised. */
const LEVEL_MS = 100
const CLOSE_MS = 2000

const store = useMeetingStore.getState

function showNotice(key: TextKey): void {
  store().setNotice(translateNow(key))
}

/**
 * One recording, from start to end. No device is needed for it and none can end it: a side that is missing or goes away
 * is silent, and the user is told.
 */
export class RunningCapture {
  readonly #graph = new SoundGraph()
  readonly #mp3 = new LiveMp3()
  readonly #lanes = new LaneStream(this.#graph, batch => this.#mp3.write(batch))
  readonly #recorder = new SoundRecorder(this.#graph.mix)
  readonly #devices = new DeviceWatch(() => this.#checkDevices())
  readonly #microphone = new Microphone(this.#graph.microphone, () => {
    // The same list of devices may be worth another try now; otherwise the check would skip it as
    // hopeless.
    this.#hopeless = ''
    this.#devices.soon()
  })
  readonly #system = new SystemSound(this.#graph.system)
  readonly #silence = newSilenceWatch()
  readonly #problems = new ProblemWatch(problem => this.#tell(problem))
  /**
   * Tells a microphone that went away from one that was never live.
   */
  #hadMicrophone = false
  /**
   * Empty until the system names an output.
   */
  #outputGroup = ''
  /** The devices with which the wanted microphone did not open: it is tried again when they change. */
  #hopeless = ''
  #levelTimer: ReturnType<typeof setInterval> | undefined
  #stopFreezeWatch: (() => void) | undefined
  #isEnded = false

  /** Microphone and system sound together. */
  get mix(): MediaStream {
    return this.#graph.mix
  }

  /** Resolves once the recording runs; the system sound joins it as soon as it can be heard. */
  async start(microphoneId: string): Promise<void> {
    // Not waited for, so a slow system sound can't hold up the start; its failures are handled
    // inside.
    void this.#startSystemSound()
    const ready = [this.#lanes.load(), this.#openMicrophone(microphoneId)]
    const [devices] = await Promise.all([listDevices(), ...ready])
    // `end` may have run during the wait. Nothing below waits again, so it can't come in between
    // and leave a timer or watch running.
    if (this.#isEnded) throw new Error('The recording was ended while it began.')
    this.#outputGroup = defaultOutputGroup(devices)
    resetSpeechClock()
    // both at the same moment: the times of the transcript are those of the recording
    this.#lanes.start()
    this.#recorder.start(store().meetingId)
    this.#devices.start()
    this.#stopFreezeWatch = watchForFreeze(
      this.#graph.context,
      () => this.#lanes.isPaused,
      () => `recorder ${this.#recorder.state}`,
    )
    this.#runLevels()
  }

  pause(): void {
    // Stopping the timer also stops the look for sound problems, so a pause isn't counted as
    // silence.
    this.#lanes.isPaused = true
    this.#recorder.pause()
    clearInterval(this.#levelTimer)
    store().setAudioLevel({ mic: 0, system: 0 })
  }

  resume(): void {
    this.#lanes.isPaused = false
    this.#recorder.resume()
    this.#runLevels()
  }

  /** Releases every device and returns what was recorded; never fails. */
  async end(): Promise<RecordedSound & { mp3: Uint8Array | null }> {
    // Set before anything is closed, so that a start or device check that is still waiting sees
    // it.
    this.#isEnded = true
    clearInterval(this.#levelTimer)
    store().setAudioLevel({ mic: 0, system: 0 })
    this.#stopFreezeWatch?.()
    this.#devices.stop()
    // Closed one by one, so that an error in one part doesn't keep the next device open.
    for (const part of [this.#lanes, this.#system, this.#microphone]) {
      try {
        part.close()
      } catch (error) {
        console.error('[Capture] a part did not close:', error)
      }
    }
    // The graph is closed only after this, because the recorder works on its mix and is given its
    // state while stopping.
    const [mp3, recorded] = await Promise.all([
      this.#mp3.finish(),
      this.#recorder.stop(() => this.#graph.context.state),
    ])
    await withTimeout(CLOSE_MS, this.#graph.close(), 'the sound did not close in time').catch(console.warn)
    return { ...recorded, mp3 }
  }

  async #openMicrophone(id: string): Promise<void> {
    try {
      await this.#microphone.open(id)
    } catch (error) {
      // The failure isn't passed on, so the recording starts without a microphone. The remembered
      // inputs keep device checks from trying again until the list differs.
      this.#hopeless = inputsOf(await listDevices())
      const name = error instanceof Error ? error.name : 'unknown'
      const isRefused = name === 'NotAllowedError' || name === 'SecurityError'
      bridge()?.analytics.track(isRefused ? 'Mic Permission Denied' : 'Recording Failed', {
        stage: 'mic_acquire',
        degraded_to: 'system_audio_only',
        error_name: name,
        reason: reasonOf(error),
      })
    }
  }

  async #startSystemSound(): Promise<void> {
    try {
      await this.#system.start()
    } catch (error) {
      if (this.#isEnded) return
      console.warn('[Capture] system sound did not start:', error)
      bridge()?.analytics.track('Recording Failed', {
        stage: 'system_audio_start',
        degraded_to: 'mic_only',
        reason: reasonOf(error),
      })
    }
  }

  #runLevels(): void {
    // Starting and resuming both come here; clearing first keeps it to one timer.
    clearInterval(this.#levelTimer)
    this.#levelTimer = setInterval(() => {
      const mic = analyserLevel(this.#graph.microphone)
      const system = this.#system.level()
      const shown = store().audioLevel
      // whatever follows the store would look again for nothing
      if (mic !== shown.mic || system !== shown.system) store().setAudioLevel({ mic, system })
      this.#problems.look(
        soundProblem({ microphone: this.#microphoneProblem(mic), system: this.#system.problem }),
        performance.now(),
      )
    }, LEVEL_MS)
  }

  #microphoneProblem(level: number): SoundSides['microphone'] {
    const { track } = this.#microphone
    // A track that is muted or silent is still "live"; this catches one that is missing or has
    // ended.
    if (track?.readyState !== 'live') return this.#hadMicrophone ? 'gone' : 'neverOpened'
    this.#hadMicrophone = true
    return micSilence(this.#silence, level, track.id)
  }

  #tell(problem: TextKey | null): void {
    // A bare "Default" names no device, so the general wording takes its place.
    const label = this.#microphone.track?.label
    const device = label && label !== 'Default' ? label : translateNow('capture.selectedMic')
    store().setSoundProblem(problem && translateNow(problem, { device }))
    if (problem === 'capture.systemAudioUnavailable') {
      showToast(translateNow('capture.systemAudioUnavailableToast'), 'error')
    }
  }

  async #checkDevices(): Promise<void> {
    const devices = await listDevices()
    if (this.#isEnded) return
    // An unchanged list is skipped if the microphone failed with it; any difference in the ids
    // allows another try.
    if (needsOtherMicrophone(devices, this.#microphone.state) && this.#hopeless !== inputsOf(devices)) {
      await this.#lanes.checkLaneIntegrity('mic hot-swap', () => this.#changeMicrophone(devices))
    }
    // there the main process follows the outputs, and a new start would cost words
    if (bridge()?.platform === 'linux') return
    const group = defaultOutputGroup(devices)
    // The end is checked again because changing the microphone may have taken a while.
    if (!group || group === this.#outputGroup || this.#isEnded) return
    const isKnown = this.#outputGroup !== ''
    // Stored before the restart, so that another check meanwhile doesn't restart for the same
    // output. The first group ever named is only remembered, since nothing shows that the output
    // changed.
    this.#outputGroup = group
    if (!isKnown) return
    showNotice('capture.outputChanged')
    await this.#lanes.checkLaneIntegrity('system tap restart', () => this.#system.restart())
  }

  async #changeMicrophone(devices: MediaDeviceInfo[]): Promise<void> {
    try {
      await this.#microphone.reopen()
      if (!this.#isEnded) showNotice('capture.micChanged')
    } catch (error) {
      console.warn('[Capture] no microphone opened:', error)
    }
    // A fallback counts as hopeless too: if "usb" is listed but fails and "default" is open, each
    // check would find "usb" back and reopen it. The remembered list stops that until the inputs
    // change.
    const { preferredId, currentId, track } = this.#microphone.state
    this.#hopeless = track && preferredId === currentId ? '' : inputsOf(devices)
  }
}

/**
 * The leading word keeps an empty list different from the empty string, which stands for no
 * failure.
 */
function inputsOf(devices: MediaDeviceInfo[]): string {
  const inputs = devices.filter(({ kind }) => kind === 'audioinput')
  return `inputs ${inputs.map(({ deviceId }) => deviceId).join()}`
}

/**
 * At most 200 characters of the message; an empty message, or something thrown that is no Error,
 * gives "unknown".
 */
function reasonOf(error: unknown): string {
  return (error instanceof Error && error.message.slice(0, 200)) || 'unknown'
}
