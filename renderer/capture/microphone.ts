import { withTimeout } from '../../common/timers.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { stopTracks } from '../kit/behaviour/stop-tracks.ts'
import {
  chooseDefaultMic,
  defaultMicOf,
  type OpenMicrophone,
  wantsEchoCancellation,
} from './microphone-choice.ts'

const OPEN_MS = 4000

/** The microphone of a recording: it may change or be away while the recording goes on. */
export class Microphone {
  readonly #lane: AnalyserNode
  readonly #ended: () => void
  #preferredId = 'default'
  #currentId = 'default'
  #stream: MediaStream | null = null
  #source: MediaStreamAudioSourceNode | null = null
  #isClosed = false

  /** `ended` is called when the open microphone stops by itself, because it was unplugged. */
  constructor(lane: AnalyserNode, ended: () => void) {
    this.#lane = lane
    this.#ended = ended
  }

  get track(): MediaStreamTrack | null {
    return this.#stream?.getAudioTracks()[0] ?? null
  }

  get state(): OpenMicrophone {
    const { track } = this
    return {
      preferredId: this.#preferredId,
      currentId: this.#currentId,
      track: track && { deviceId: track.getSettings().deviceId ?? '', ended: track.readyState === 'ended' },
    }
  }

  /** A remembered microphone that is unplugged gives way to the default one. */
  async open(id: string): Promise<void> {
    this.#preferredId = id
    if (id !== 'default') return this.reopen()
    this.#use(await openMicrophone(id))
  }

  /** The preferred one again, else whatever the system offers; fails when there is none. */
  async reopen(): Promise<void> {
    const id = this.#preferredId
    try {
      const stream = await openMicrophone(id)
      this.#currentId = id
      this.#use(stream)
    } catch (error) {
      console.warn('[Microphone] the preferred one did not open:', error)
      this.#currentId = 'default'
      const stream = openStream(baseConstraints(await listDevices()))
      this.#use(await stream.catch(() => null))
      if (!this.#stream) throw error
    }
  }

  close(): void {
    this.#isClosed = true
    this.#use(null)
  }

  #use(stream: MediaStream | null): void {
    this.#source?.disconnect()
    stopTracks(this.#stream)
    this.#source = null
    this.#stream = null
    if (!stream) return
    // the recording ended while this one was being opened
    if (this.#isClosed) return stopTracks(stream)
    this.#stream = stream
    this.#source = new MediaStreamAudioSourceNode(this.#lane.context as AudioContext, { mediaStream: stream })
    this.#source.connect(this.#lane)
    for (const track of stream.getAudioTracks()) track.onended = this.#ended
  }
}

export async function listDevices(): Promise<MediaDeviceInfo[]> {
  const list = () => navigator.mediaDevices.enumerateDevices().catch(() => [])
  const devices = await list()
  if (devices.some(({ kind }) => kind !== 'videoinput')) return devices
  // a computer has at least something to play through: the browser has lost sight of it
  await bridge()
    ?.audioDevice.findAgain()
    .catch(() => {})
  return list()
}

export async function isLidClosed(): Promise<boolean> {
  return (
    (await bridge()
      ?.audioDevice.lidClosed()
      .catch(() => false)) === true
  )
}

/** "default" means the best microphone that this computer has now, a device's id exactly that one. */
async function openMicrophone(id: string): Promise<MediaStream> {
  const devices = await listDevices()
  const base = baseConstraints(devices)
  if (id !== 'default') return openStream({ ...base, deviceId: { exact: id } })
  // most computers need not be asked for their lid, and their recording begins sooner
  const better =
    chooseDefaultMic(devices, { lidClosed: false }) &&
    chooseDefaultMic(devices, { lidClosed: await isLidClosed() })
  const chosen = better ?? defaultMicOf(devices)
  // the browser overlooks a device that is only asked for as the ideal one
  const opened = chosen && (await openStream({ ...base, deviceId: { exact: chosen } }).catch(() => null))
  return opened || openStream(base)
}

function baseConstraints(devices: MediaDeviceInfo[]): MediaTrackConstraints {
  return { echoCancellation: wantsEchoCancellation(devices), noiseSuppression: true }
}

async function openStream(audio: MediaTrackConstraints): Promise<MediaStream> {
  const request = navigator.mediaDevices.getUserMedia({ audio })
  try {
    return await withTimeout(OPEN_MS, request, 'mic getUserMedia timed out after 4s')
  } catch (error) {
    // nobody waits for it any more, and nobody else would turn it off
    request.then(stopTracks, () => {})
    throw error
  }
}
