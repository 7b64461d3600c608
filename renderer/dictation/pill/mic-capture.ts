import { isLidClosed, listDevices } from '../../capture/microphone.ts'
import { chooseDefaultMic } from '../../capture/microphone-choice.ts'
import { stopTracks } from '../../kit/behaviour/stop-tracks.ts'
import { storedMicId } from '../../store/meeting-store.ts'
import { buildCaptureGraph, type CaptureGraph, type CaptureSink } from './capture-graph.ts'

function dictationMicConstraints(deviceId: string | null): MediaStreamConstraints {
  const processing = {
    channelCount: 1,
    echoCancellation: false,
    noiseSuppression: true,
    autoGainControl: true,
  }
  return { audio: { ...processing, ...(deviceId && { deviceId: { exact: deviceId } }) }, video: false }
}

/** A Bluetooth headset as the system's default would drop to telephone quality. */
async function betterDefaultMic(): Promise<string | null> {
  const asked = Promise.all([navigator.mediaDevices.enumerateDevices(), isLidClosed()])
  return asked.then(([devices, lidClosed]) => chooseDefaultMic(devices, { lidClosed })).catch(() => null)
}

/**
 * Dictation's microphone, open only from `start` to `stop`. Everything else is made ahead, since the user begins
 * to speak with the key press.
 */
export class DictationMicCapture {
  readonly #sink: CaptureSink
  readonly #graph: Promise<CaptureGraph>
  #defaultMic = betterDefaultMic()
  #source: MediaStreamAudioSourceNode | null = null
  /** Only the newest start counts. */
  #generation = 0

  constructor(sink: CaptureSink) {
    this.#sink = sink
    this.#graph = buildCaptureGraph(sink)
    navigator.mediaDevices.addEventListener('devicechange', () => this.#chooseDefault())
  }

  async start(deviceId: string | null): Promise<void> {
    this.#release()
    const generation = this.#generation
    try {
      const graph = await this.#graph
      if (generation !== this.#generation) return
      graph.reset()
      void graph.context.resume()
      const stream = await this.#open(deviceId || storedMicId())
      if (generation !== this.#generation) return stopTracks(stream)
      this.#source = graph.context.createMediaStreamSource(stream)
      this.#source.connect(graph.input)
      const [track] = stream.getAudioTracks()
      track?.addEventListener('ended', () => this.#sink.failed('ended'))
      console.log(
        `[Dictation] capture ${graph.mode} rate=${graph.context.sampleRate} input=${track?.getSettings().sampleRate ?? '?'}`,
      )
    } catch (error) {
      if (generation === this.#generation) this.#sink.failed((error as Error)?.name || 'micError')
    }
  }

  stop(): void {
    // the lid may have been closed or opened since
    if (this.#source) this.#chooseDefault()
    this.#release()
    this.#graph.then(graph => graph.context.suspend()).catch(() => {})
  }

  #release(): void {
    this.#generation++
    this.#source?.disconnect()
    stopTracks(this.#source?.mediaStream ?? null)
    this.#source = null
  }

  /** This may take a second, in which the user begins to speak again: until then the last choice holds. */
  #chooseDefault(): void {
    const chosen = betterDefaultMic()
    void chosen.then(() => {
      this.#defaultMic = chosen
    })
  }

  async #open(wanted: string): Promise<MediaStream> {
    const open = (id: string | null) => navigator.mediaDevices.getUserMedia(dictationMicConstraints(id))
    const id = wanted === 'default' ? await this.#defaultMic : wanted
    const openAny = () => (id ? open(id).catch(() => open(null)) : open(null))
    return openAny().catch(async error => {
      if (error.name !== 'NotFoundError') throw error
      // after a restart of the sound server, the browser finds no device until this has it look again
      await listDevices()
      return openAny()
    })
  }
}
