import { type RefObject, useLayoutEffect, useRef, useState } from 'react'

export const ROW_HEIGHT = 40
/** Rows come and go so many at a time, and at least as many stand ready beyond both edges of the window. */
const STEP = 5

/** Which rows of a long list to draw: a list of thousands costs what the window shows of it. */
export function useVisibleRows(): { list: RefObject<HTMLUListElement | null>; from: number; to: number } {
  const list = useRef<HTMLUListElement>(null)
  const [from, setFrom] = useState(0)
  const [to, setTo] = useState(() => Math.ceil(innerHeight / ROW_HEIGHT / STEP) * STEP)

  const follow = () => {
    const top = list.current?.getBoundingClientRect().top ?? 0
    const stepAt = (y: number) => Math.floor((y - top) / ROW_HEIGHT / STEP) * STEP
    setFrom(Math.max(0, stepAt(0) - STEP))
    setTo(Math.max(0, stepAt(innerHeight) + 2 * STEP))
  }
  // whatever else the screen draws may move the list
  useLayoutEffect(follow)
  useLayoutEffect(() => {
    const options = { capture: true, passive: true }
    window.addEventListener('scroll', follow, options)
    window.addEventListener('resize', follow)
    return () => {
      window.removeEventListener('scroll', follow, options)
      window.removeEventListener('resize', follow)
    }
  }, [])
  return { list, from, to }
}
