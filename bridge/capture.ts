import type { RecordingMode } from '../common/screen-capture.ts'
import { asBytes, ask, type ByteSource, listener, plainRequest, request, send, signal } from './contract.ts'

/** "granted", "denied", "restricted", or another word of the system's own. */
export interface CapturePermissions {
  microphone: string
  screen: string
}

export const audio = {
  checkPermissions: request<[], CapturePermissions>(),
  /** Asks the user where the system does that; true when the microphone may be used. */
  requestMicrophonePermission: request<[], boolean>(),
}

export const audioDevice = {
  enableSystemAudio: plainRequest(),
  disableSystemAudio: plainRequest(),
  lidClosed: plainRequest<[], boolean>(),
  /** For a page that finds no device at all. */
  findAgain: plainRequest(),
}

/** What the computer plays, the other side of a call with it, where the main process can hear it. */
export const systemAudio = {
  start: plainRequest(),
  stop: plainRequest(),
  restart: plainRequest(),
  /**
   * 16-bit samples of one channel, 16,000 a second, about 100 ms a piece. Outputs that play at the same time tell
   * their chunks apart by an id.
   */
  onData: listener<{ chunk: Uint8Array; output?: string }>(),
  /** It keeps ending, and is tried again only now and then; the microphone goes on. */
  onFailed: signal(),
}

/** Between the two, a display-media request gets the system's sound without asking the user. For Windows. */
export const loopback = {
  enable: plainRequest('enable-loopback-audio'),
  disable: plainRequest('disable-loopback-audio'),
}

export interface TempAudioFinalizeResult {
  success: true
  /** The file with the running recording; null when none was open. */
  data: string | null
  bytes: number
}

/** The copy of a running recording that outlives a crash. Each slice follows the one sent before. */
export const audioTemp = {
  startTemp: request<[meetingId: string]>('audio:startTemp'),
  sendChunk: send<[bytes: ByteSource], [Uint8Array]>('audio:chunk', bytes => [asBytes(bytes)]),
  finalize: plainRequest<[], TempAudioFinalizeResult>('audio:finalize'),
  /** The meeting is saved or thrown away. */
  discardTemp: request<[meetingId: string]>('audio:discardTemp'),
  /** The recording is over, and its copy waits for the next recovery. */
  releaseActive: request<[meetingId: string]>('audio:releaseActive'),
  /** It can't be written at the moment. */
  onFailed: signal(),
}

/** The video of the running meeting. It is written to disk as it comes; the page keeps none of it. */
export const video = {
  startTemp: request<[meetingId: string]>(),
  sendChunk: send<[bytes: ByteSource], [Uint8Array]>('video:chunk', bytes => [asBytes(bytes)]),
  /** The file's path; null when none was open. */
  finalize: request<[], string | null>(),
  cancel: request(),
}

export const camera = {
  show: request<[displayId?: string]>(),
  hide: request(),
}

export interface CaptureSource {
  id: string
  name: string
  /** A small PNG as a data URL. */
  thumbnailDataUrl: string
  isScreen: boolean
}

export interface ScreenSource extends CaptureSource {
  displayId?: string
  displayLabel?: string
  /** Displays counted from 1, from left to right. */
  position?: number
  isPrimary: boolean
  width?: number
  height?: number
}

export interface SourceList {
  screens: ScreenSource[]
  windows: CaptureSource[]
  /** The display that holds the main window. */
  preferredDisplayId?: string
}

export const screen = {
  /** Codes: "denied", "sources-unavailable". */
  listSources: request<[], SourceList>(),
  /** Codes: "needs-selection", "source-gone", "sources-unavailable". */
  prepareCapture: request<
    [{ mode: RecordingMode; sourceId?: string }],
    { sourceId: string; displayId?: string }
  >(),
  /** The page has dropped the stream, so the prepared source need not be kept ready. */
  releaseCapture: ask(),
  openPermissions: plainRequest(),
}
