import { bridge } from '../bridge/pellwyn.ts'

const told = new Set<string>()

/** Counts that a meeting was read, once for as long as the window lives. */
export function trackViewedOnce(event: 'Transcript Viewed' | 'Summary Viewed', meetingId: string): void {
  const viewedKey = `${event}:${meetingId}`
  if (told.has(viewedKey)) return
  told.add(viewedKey)
  bridge()?.analytics.track(event, { surface: 'desktop', meeting_id: meetingId })
}
