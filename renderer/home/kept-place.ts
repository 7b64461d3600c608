import { type RefObject, useLayoutEffect, useRef } from 'react'
import { useMeetingStore } from '../store/meeting-store.ts'

/** The element that opens a meeting. */
export function rowTitleId(meetingId: string): string {
  return `meeting-${meetingId}`
}

/** How far the list was scrolled when it was left, and for which meeting. */
let left: { meetingId: string | null; top: number } = { meetingId: null, top: 0 }

/** The meeting from which the user comes back to the list. */
export function keptMeeting(): string | null {
  return left.meetingId === useMeetingStore.getState().selectedMeetingId ? left.meetingId : null
}

/** Whoever comes back from a meeting finds the list where it was, and the keyboard on that meeting. */
export function useKeptPlace(): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const page = list.current?.closest('main')
    if (!page) return
    const meetingId = keptMeeting()
    page.scrollTop = meetingId ? left.top : 0
    if (meetingId && document.activeElement === document.body) {
      document.getElementById(rowTitleId(meetingId))?.focus({ preventScroll: true })
    }
    return () => {
      left = { meetingId: useMeetingStore.getState().selectedMeetingId, top: page.scrollTop }
    }
  }, [])
  return list
}
