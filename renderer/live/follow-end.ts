import { type RefObject, useCallback, useEffect } from 'react'
import { usePrefersReducedMotion } from '../kit/reduced-motion.ts'
import { useMeetingStore } from '../store/meeting-store.ts'

const NEAR_END = 50
/** So long after the user turned the wheel up, new text doesn't pull them back. */
const WHEEL_MS = 300

/**
 * Keeps the end of the transcript in sight until the user scrolls up, and again once they are back. The browser says
 * when the text has grown, so nothing here makes it measure the page. Answers the way back to the end.
 */
export function useFollowEnd(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
): () => void {
  const reducedMotion = usePrefersReducedMotion()

  const toEnd = useCallback(() => {
    const view = scroller.current
    if (!view) return
    const distance = distanceToEnd(view)
    if (distance < 1) return
    const behavior = reducedMotion || distance > view.clientHeight ? 'instant' : 'smooth'
    view.scrollTo({ top: view.scrollHeight, behavior })
  }, [scroller, reducedMotion])

  useEffect(() => {
    const view = scroller.current
    if (!view || !content.current) return
    let wheelUpAt = Number.NEGATIVE_INFINITY
    let lastTop = view.scrollTop
    const observer = new ResizeObserver(() => {
      const isTurning = performance.now() - wheelUpAt < WHEEL_MS
      if (useMeetingStore.getState().isAutoScrollEnabled && !isTurning) toEnd()
    })
    observer.observe(view)
    observer.observe(content.current)
    const onWheel = (event: WheelEvent) => {
      if (event.deltaY < 0) wheelUpAt = performance.now()
    }
    const onScroll = () => {
      const wentUp = view.scrollTop < lastTop
      lastTop = view.scrollTop
      const isNearEnd = distanceToEnd(view) < NEAR_END
      const { isAutoScrollEnabled, setAutoScroll } = useMeetingStore.getState()
      // on the way down to a line that is taller than that, the end is far for a moment
      if (isAutoScrollEnabled ? wentUp && !isNearEnd : isNearEnd) setAutoScroll(isNearEnd)
    }
    view.addEventListener('wheel', onWheel, { passive: true })
    view.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      observer.disconnect()
      view.removeEventListener('wheel', onWheel)
      view.removeEventListener('scroll', onScroll)
    }
  }, [scroller, content, toEnd])

  return toEnd
}

function distanceToEnd({ scrollHeight, scrollTop, clientHeight }: HTMLElement): number {
  return scrollHeight - scrollTop - clientHeight
}
