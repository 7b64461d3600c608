import { type RefObject, useLayoutEffect, useRef } from 'react'
import { useMeetingStore } from '../store/meeting-store.ts'

/** The element that opens a meeting. */
export function rowTitleId(meetingId: string): string {
  return `meeting-${meetingId}`
}

/** How far the list was scrolled when it was left, and for which meeting. */
let left: { meetingId: string | null; top: number } = { meetingId: null, top: 0 }

/** Whoever comes back from a meeting finds the list where it was, and the keyboard on that meeting. */
export function useKeptPlace(): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const page = list.current?.closest('main')
    if (!page) return
    const selected = () => useMeetingStore.getState().selectedMeetingId
    const isBack = left.meetingId !== null && left.meetingId === selected()
    page.scrollTop = isBack ? left.top : 0
    // the row is drawn once the list knows where it is scrolled to
    const frame = requestAnimationFrame(() => {
      if (isBack && document.activeElement === document.body) {
        document.getElementById(rowTitleId(left.meetingId ?? ''))?.focus({ preventScroll: true })
      }
    })
    return () => {
      cancelAnimationFrame(frame)
      left = { meetingId: selected(), top: page.scrollTop }
    }
  }, [])
  return list
}
