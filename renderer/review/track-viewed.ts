import { bridge } from '../bridge/pellwyn.ts'

const reported = new Set<string>()

/** Counts that a meeting was read, once for as long as the window lives. */
export function trackViewedOnce(event: 'Transcript Viewed' | 'Summary Viewed', meetingId: string): void {
  const viewedKey = `${event}:${meetingId}`
  if (reported.has(viewedKey)) return
  reported.add(viewedKey)
  bridge()?.analytics.track(event, { surface: 'desktop', meeting_id: meetingId })
}
