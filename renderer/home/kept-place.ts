import { type RefObject, useLayoutEffect, useRef } from 'react'
import { useMeetingStore } from '../store/meeting-store.ts'

/** How far the list was scrolled when it was left, and for which meeting. */
let left: { meetingId: string | null; top: number } = { meetingId: null, top: 0 }

/** Whoever comes back from a meeting finds the list where it was. */
export function useKeptPlace(): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const page = list.current?.closest('main')
    if (!page) return
    const selected = () => useMeetingStore.getState().selectedMeetingId
    page.scrollTop = left.meetingId && left.meetingId === selected() ? left.top : 0
    return () => {
      left = { meetingId: selected(), top: page.scrollTop }
    }
  }, [])
  return list
}
