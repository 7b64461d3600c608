import { type RefObject, useCallback, useEffect, useRef } from 'react'
import { usePrefersReducedMotion } from '../kit/behaviour/reduced-motion.ts'
import { useMeetingStore } from '../store/meeting-store.ts'

const NEAR_END = 50
/** So long after the user turned the wheel up, new text doesn't pull them back. */
const WHEEL_MS = 300
const WAIT_MS = 100
/** One may wait for an answer while the next speaker is named, who has the keyboard. */
const POPOVER = '[data-radix-popper-content-wrapper] > [role=dialog]'

export interface FollowedEnd {
  toEnd: () => void
  /** Lets the text stand still, however near the end it is. */
  hold: () => void
  release: () => void
}

/**
 * Keeps the end of the transcript in sight until the user scrolls up, and again once they are back. The browser says
 * when the text has grown, so nothing here makes it measure the page.
 */
export function useFollowEnd(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
): FollowedEnd {
  const reducedMotion = usePrefersReducedMotion()
  const isHeld = useRef(false)
  const followed = useRef(false)

  const toEnd = useCallback(() => {
    const view = scroller.current
    if (!view) return
    const distance = distanceToEnd(view)
    if (distance < 1) return
    view.scrollTo({ top: view.scrollHeight, behavior: wayToScroll(view, distance, reducedMotion) })
  }, [scroller, reducedMotion])

  useEffect(() => {
    const view = scroller.current
    if (!view || !content.current) return
    // whoever comes back from another page stands at the beginning
    const { highlightUtteranceId, setAutoScroll } = useMeetingStore.getState()
    if (highlightUtteranceId === null) setAutoScroll(true)
    let wheelUpAt = Number.NEGATIVE_INFINITY
    let last = { top: view.scrollTop, distance: 0 }
    let waiting: ReturnType<typeof setTimeout> | undefined
    const follow = () => {
      clearTimeout(waiting)
      const isTurning = performance.now() - wheelUpAt < WHEEL_MS
      if (!useMeetingStore.getState().isAutoScrollEnabled || isTurning) return
      // what is pressed, or where a speaker gets a name, must not move away. Behind another window it may, and may
      // be out of sight when the user comes back
      const isNaming =
        document.hasFocus() &&
        view.querySelector('[aria-expanded=true]') &&
        [...document.querySelectorAll(POPOVER)].some(each => each.getBoundingClientRect().bottom > 0)
      if (view.querySelector(':active') || isNaming) {
        // nor glide on
        view.scrollTo({ top: view.scrollTop, behavior: 'instant' })
        last = { top: view.scrollTop, distance: distanceToEnd(view) }
        waiting = setTimeout(follow, WAIT_MS)
      } else toEnd()
    }
    const observer = new ResizeObserver(follow)
    observer.observe(view)
    observer.observe(content.current)
    const onWheel = (event: WheelEvent) => {
      if (event.deltaY < 0) wheelUpAt = performance.now()
    }
    const onScroll = () => {
      const now = { top: view.scrollTop, distance: distanceToEnd(view) }
      // the browser also moves the view when text above it turns out shorter, which takes it no farther from the end
      const wentUp = now.top < last.top && now.distance > last.distance
      last = now
      const isNearEnd = now.distance < NEAR_END
      if (wentUp || isNearEnd) followed.current = isNearEnd
      const { isAutoScrollEnabled, setAutoScroll } = useMeetingStore.getState()
      if (isAutoScrollEnabled && wentUp && !isNearEnd) {
        setAutoScroll(false)
        // a glide to the end that is still under way would take the user back
        view.scrollTo({ top: now.top, behavior: 'instant' })
      } else if (!isAutoScrollEnabled && !wentUp && isNearEnd && !isHeld.current) setAutoScroll(true)
    }
    view.addEventListener('pointerdown', follow)
    view.addEventListener('wheel', onWheel, { passive: true })
    view.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      clearTimeout(waiting)
      observer.disconnect()
      view.removeEventListener('pointerdown', follow)
      view.removeEventListener('wheel', onWheel)
      view.removeEventListener('scroll', onScroll)
    }
  }, [scroller, content, toEnd])

  const hold = useCallback(() => {
    if (!isHeld.current) followed.current = useMeetingStore.getState().isAutoScrollEnabled
    isHeld.current = true
    useMeetingStore.getState().setAutoScroll(false)
  }, [])
  const release = useCallback(() => {
    isHeld.current = false
    const view = scroller.current
    // who still looks into another window sees the newest there again
    const isAway = followed.current && !document.hasFocus()
    if (view && (isAway || distanceToEnd(view) < NEAR_END)) useMeetingStore.getState().setAutoScroll(true)
  }, [scroller])
  return { toEnd, hold, release }
}

/** A glide shows where the text went; over a long way it would only take time. */
export function wayToScroll(view: Element, distance: number, reducedMotion: boolean): 'instant' | 'smooth' {
  return reducedMotion || Math.abs(distance) > view.clientHeight ? 'instant' : 'smooth'
}

function distanceToEnd({ scrollHeight, scrollTop, clientHeight }: HTMLElement): number {
  return scrollHeight - scrollTop - clientHeight
}
