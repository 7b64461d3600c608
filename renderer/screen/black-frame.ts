import { sleep } from '../../common/timers.ts'

const PROBE_AFTER_MS = 700
const PROBE = { width: 64, height: 36 }
const BLACK_BELOW = 3

/** A system that hasn't really granted screen recording delivers black frames instead of an error. */
export async function isComingThroughBlack(track: MediaStreamTrack): Promise<boolean> {
  const video: HTMLVideoElement = Object.assign(document.createElement('video'), {
    muted: true,
    srcObject: new MediaStream([track]),
  })
  try {
    video.play().catch(() => {})
    await sleep(PROBE_AFTER_MS)
    const canvas = new OffscreenCanvas(PROBE.width, PROBE.height).getContext('2d')
    // a busy computer may have no frame yet, which says nothing
    if (!canvas || video.readyState < video.HAVE_CURRENT_DATA) return false
    canvas.drawImage(video, 0, 0, PROBE.width, PROBE.height)
    const colours = canvas.getImageData(0, 0, PROBE.width, PROBE.height).data.filter((_, i) => i % 4 !== 3)
    const mean = colours.reduce((sum, value) => sum + value, 0) / colours.length
    return mean < BLACK_BELOW && track.readyState === 'live'
  } catch {
    return false
  } finally {
    video.srcObject = null
  }
}
