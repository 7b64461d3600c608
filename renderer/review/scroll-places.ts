import { type RefObject, useCallback, useLayoutEffect, useRef } from 'react'

/** Lets every tab of a page be found where it was left. `leaveTab` is called before another one opens. */
export function useScrollPlaces(tab: string): {
  page: RefObject<HTMLElement | null>
  leaveTab: () => void
} {
  const page = useRef<HTMLElement>(null)
  const places = useRef(new Map<string, number>())
  useLayoutEffect(() => {
    page.current?.scrollTo({ top: places.current.get(tab) ?? 0, behavior: 'instant' })
  }, [tab])
  const leaveTab = useCallback(() => {
    places.current.set(tab, page.current?.scrollTop ?? 0)
  }, [tab])
  return { page, leaveTab }
}
