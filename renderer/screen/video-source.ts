/*
 * Opens the screen or the camera and keeps at most one such source for the whole app.
 * preStartScreenCapture fills it from the home screen, videoSourceFor hands it to the recorder or
 * opens another, and cancelPreStartScreenCapture gives it back. Openings take time and can be
 * overtaken, so each passes through hold(), which compares the release count before and after the
 * wait.
 */
import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { dataOf, RequestError, resultOf } from '../bridge/result.ts'
import { stopTracks } from '../kit/behaviour/stop-tracks.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'
import { isComingThroughBlack } from './black-frame.ts'

const SIZES = { '720p': [1280, 720], '1080p': [1920, 1080], native: [1920, 1080] } as const

interface VideoSource {
  kind: 'screen' | 'camera'
  stream: MediaStream
  displayId?: string
}

type PreStartResult = { ok: true } | { ok: false; code: string }

/** Opened ahead of the meeting, so that a refusal shows on the home screen and the start doesn't wait. */
let source: VideoSource | null = null
/** Counts releases: a stream that opens after one is wanted no more. */
let generation = 0
let newestOpening: Promise<VideoSource> | null = null

export async function preStartScreenCapture(config: ScreenCaptureConfig): Promise<PreStartResult> {
  cancelPreStartScreenCapture()
  try {
    if (config.mode === 'camera-only') {
      // Without the camera there is nothing to open, which still counts as success.
      if (config.cameraEnabled) await hold(openCamera(320, 240))
      return { ok: true }
    }
    if (await isScreenRefused()) {
      useMeetingStore.getState().setNotice(translateNow('capture.screenPermission'))
      void bridge()?.screen.openPermissions()
      return { ok: false, code: 'denied' }
    }
    const { stream } = await hold(openScreen(config))
    // Not awaited, as the probe takes a while. A black picture only brings a notice; the source
    // stays open.
    void isComingThroughBlack(stream.getVideoTracks()[0]!).then(isBlack => {
      if (!isBlack) return
      const downloadPage = `${bridge()?.webBase}/download`
      useMeetingStore.getState().setNotice(translateNow('capture.screenBlack', { downloadPage }))
    })
    return { ok: true }
  } catch (error) {
    console.warn('[Video] the source did not open:', error)
    return {
      ok: false,
      code: error instanceof RequestError ? (error.code ?? 'sources-unavailable') : 'capture-failed',
    }
  }
}

/** Also ends the source of a recording. */
export function cancelPreStartScreenCapture(): void {
  // Raised even when no source is held, because one may still be opening.
  generation += 1
  if (source) close(source)
  source = null
}

/** The source that was opened ahead, or a new one; null when there is none to be had. */
export async function videoSourceFor(config: ScreenCaptureConfig): Promise<VideoSource | null> {
  // A stream is active while at least one of its tracks is live. One that has ended since is
  // released below and replaced.
  if (source?.stream.active) return source
  cancelPreStartScreenCapture()
  return hold(config.mode === 'camera-only' ? openCamera(1280, 720) : openScreen(config)).catch(error => {
    console.warn('[Video] the source did not open:', error)
    return null
  })
}

export function getCameraStream(): MediaStream | null {
  return source?.kind === 'camera' ? source.stream : null
}

async function hold(opening: Promise<VideoSource>): Promise<VideoSource> {
  // Read before the wait. If a release raises it from 1 to 2 meanwhile, the stream that arrives is
  // stopped and the caller gets an error.
  const wantedIn = generation
  newestOpening = opening
  const opened = await opening
  if (wantedIn !== generation) {
    // a newer opening has taken over the main process's side
    if (newestOpening === opening) close(opened)
    else stopTracks(opened.stream)
    throw new Error('cancelled while it opened')
  }
  source = opened
  return opened
}

function close({ kind, stream }: VideoSource): void {
  stopTracks(stream)
  // Only a screen also holds something in the main process.
  if (kind === 'screen') bridge()?.screen.releaseCapture()
}

async function isScreenRefused(): Promise<boolean> {
  const access = await resultOf(bridge()?.audio.checkPermissions())
  // A check that fails doesn't count as a refusal; the opening itself then decides.
  return access.success && ['denied', 'restricted'].includes(access.data.screen)
}

async function openCamera(width: number, height: number): Promise<VideoSource> {
  // "ideal" lets a camera without this size open all the same.
  const video = { width: { ideal: width }, height: { ideal: height }, facingMode: 'user' }
  return { kind: 'camera', stream: await navigator.mediaDevices.getUserMedia({ video, audio: false }) }
}

async function openScreen({ mode, sourceId, quality }: ScreenCaptureConfig): Promise<VideoSource> {
  // Goes first, since getDisplayMedia is given no source id.
  const { displayId } = await dataOf(bridge()?.screen.prepareCapture({ mode, sourceId }))
  const [width, height] = SIZES[quality] ?? SIZES.native
  const displaySurface = mode === 'window' ? 'window' : 'monitor'
  try {
    const video = { width: { max: width }, height: { max: height }, displaySurface }
    return {
      kind: 'screen',
      displayId,
      stream: await navigator.mediaDevices.getDisplayMedia({ video, audio: false }),
    }
  } catch (error) {
    // No VideoSource exists yet that close() could release later.
    bridge()?.screen.releaseCapture()
    throw error
  }
}
