import { isVideoShortfall, videoCoverage } from '../screen/coverage.ts'

/** The name that a copy of a recording gets: the meeting's title, without what file systems refuse. */
export function recordingFileName(title: string, path: string): string {
  const dot = path.lastIndexOf('.')
  const extension = dot < 0 ? '' : path.slice(dot + 1)
  const words = title.replace(/[^\p{L}\p{M}\p{N}]+/gu, '_').replace(/^_|_$/g, '')
  return `${[...words].slice(0, 60).join('') || 'meeting'}.${extension || 'bin'}`
}

/** Whether the screen recording ended clearly before the meeting did. */
export function isCutShort(videoSeconds: number, audioSeconds: number): boolean {
  return isVideoShortfall(videoCoverage(videoSeconds, audioSeconds))
}

const PAST_EVERY_END = 10_000_000
const measured = new WeakSet<HTMLMediaElement>()

/**
 * A recording that the application wrote while it ran doesn't say how long it is; the player finds out by looking
 * for its end. Afterwards it stands at `startAt`.
 */
export function fixMediaDuration(player: HTMLMediaElement, startAt = 0): void {
  if (measured.has(player)) return
  measured.add(player)
  if (Number.isFinite(player.duration)) {
    if (startAt > 0) player.currentTime = startAt
    return
  }
  const goToStart = () => {
    player.currentTime = startAt
  }
  player.addEventListener('seeked', goToStart, { once: true })
  player.currentTime = PAST_EVERY_END
}
