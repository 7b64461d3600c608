/*
 * Compares the length of a video with that of its meeting and words durations for the user.
 * videoCoverage gives the verdict, isVideoShortfall turns it into a yes or no.
 */
import { translateNow } from '../texts/translate.ts'

interface VideoCoverage {
  verdict: 'empty' | 'short' | 'ok'
  /** From 0 to 1. */
  coverage: number
  missingSeconds: number
}

/** How much of a meeting its video shows. */
export function videoCoverage(videoSeconds: number, meetingSeconds: number): VideoCoverage {
  const positive = (value: number) => (Number.isFinite(value) && value > 0 ? value : 0)
  const [video, meeting] = [positive(videoSeconds), positive(meetingSeconds)]
  if (meeting === 0) return { verdict: video ? 'ok' : 'empty', coverage: video ? 1 : 0, missingSeconds: 0 }
  // 50 s of 60 s is 0.83, so 'short' with 10 s missing; 54 s is 0.9 and passes as 'ok'.
  const coverage = Math.min(1, video / meeting)
  if (video >= 1 && coverage >= 0.9) return { verdict: 'ok', coverage, missingSeconds: 0 }
  return {
    verdict: video < 1 ? 'empty' : 'short',
    coverage,
    missingSeconds: Math.max(0, Math.round(meeting - video)),
  }
}

export function isVideoShortfall({ verdict }: VideoCoverage): boolean {
  return verdict !== 'ok'
}

export function formatCaptureDuration(seconds: number): string {
  // Rounded before the split, so 59.6 becomes 1 minute and "00" seconds, never 60 seconds.
  const whole = Math.max(0, Math.round(seconds))
  if (whole < 60) return translateNow('capture.durSeconds', { s: whole })
  return translateNow('capture.durMinutes', {
    m: Math.floor(whole / 60),
    s: String(whole % 60).padStart(2, '0'),
  })
}
