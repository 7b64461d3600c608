import { isLidClosed, listDevices } from '../../capture/microphone.ts'
import { chooseDefaultMic } from '../../capture/microphone-choice.ts'
import { stopTracks } from '../../kit/behaviour/stop-tracks.ts'
import { MICROPHONE_KEY, storedMicId } from '../../store/meeting-store.ts'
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
 * Dictation's microphone, heard only from `start` to `stop`, and open for as long afterwards as `stop` says.
 * Everything else is made ahead, since the user begins to speak with the key press.
 */
export class DictationMicCapture {
  readonly #sink: CaptureSink
  readonly #graph: Promise<CaptureGraph>
  #defaultMic = betterDefaultMic()
  #microphone: { id: string | null; stream: MediaStream } | null = null
  /** A new one for each dictation: it holds nothing that was said before. */
  #source: MediaStreamAudioSourceNode | null = null
  #closing: ReturnType<typeof setTimeout> | undefined
  /** Only the newest start counts. */
  #generation = 0

  constructor(sink: CaptureSink) {
    this.#sink = sink
    this.#graph = buildCaptureGraph(sink)
    const closeUnheard = () => !this.#source && this.#close()
    navigator.mediaDevices.addEventListener('devicechange', () => {
      this.#chooseDefault()
      closeUnheard()
    })
    // the user chose another one for meetings, which may be ours too
    window.addEventListener('storage', ({ key }) => key === MICROPHONE_KEY && closeUnheard())
  }

  async start(deviceId: string | null): Promise<void> {
    this.#disconnect()
    const generation = this.#generation
    try {
      const graph = await this.#graph
      if (generation !== this.#generation) return
      graph.reset()
      void graph.context.resume()
      const wanted = deviceId || storedMicId()
      const id = wanted === 'default' ? await this.#defaultMic : wanted
      if (generation !== this.#generation) return
      if (!this.#microphone?.stream.active || this.#microphone.id !== id) {
        this.#close()
        const stream = await this.#open(id)
        if (generation !== this.#generation) return stopTracks(stream)
        this.#microphone = { id, stream }
      }
      const { stream } = this.#microphone
      this.#source = graph.context.createMediaStreamSource(stream)
      this.#source.connect(graph.input)
      const [track] = stream.getAudioTracks()
      if (track) track.onended = () => this.#source && this.#sink.failed('ended')
      console.log(
        `[Dictation] capture ${graph.mode} rate=${graph.context.sampleRate} input=${track?.getSettings().sampleRate ?? '?'}`,
      )
    } catch (error) {
      if (generation === this.#generation) this.#sink.failed((error as Error)?.name || 'micError')
    }
  }

  stop(warmMs: number): void {
    // the lid may have been closed or opened since
    if (this.#source) this.#chooseDefault()
    this.#disconnect()
    if (warmMs > 0) this.#closing = setTimeout(() => this.#close(), warmMs)
    else this.#close()
    this.#graph.then(graph => graph.context.suspend()).catch(() => {})
  }

  #disconnect(): void {
    this.#generation++
    clearTimeout(this.#closing)
    this.#source?.disconnect()
    this.#source = null
  }

  #close(): void {
    stopTracks(this.#microphone?.stream ?? null)
    this.#microphone = null
  }

  /** This may take a second, in which the user begins to speak again: until then the last choice holds. */
  #chooseDefault(): void {
    const chosen = betterDefaultMic()
    void chosen.then(() => {
      this.#defaultMic = chosen
    })
  }

  async #open(id: string | null): Promise<MediaStream> {
    const open = (id: string | null) => navigator.mediaDevices.getUserMedia(dictationMicConstraints(id))
    const openAny = () => (id ? open(id).catch(() => open(null)) : open(null))
    return openAny().catch(async error => {
      if (error.name !== 'NotFoundError') throw error
      // after a restart of the sound server, the browser finds no device until this has it look again
      await listDevices()
      return openAny()
    })
  }
}
