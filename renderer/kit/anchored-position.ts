import { useLayoutEffect, useRef, useState } from 'react'

const MARGIN = 8

export interface AnchoredPosition {
  top: number
  left: number
  width: number
}

interface AnchorOptions {
  /** At least as wide as the anchor. */
  matchWidth?: boolean
  width?: number
  /** Which edge it shares with the anchor. */
  align?: 'left' | 'right'
}

/** Where a floating list lies under its anchor, in pixels of the window; null while it is closed. */
export function useAnchoredPosition(
  anchor: Element | null,
  open: boolean,
  { matchWidth = false, width = 288, align = 'left' }: AnchorOptions = {},
): AnchoredPosition | null {
  return useAnchored(anchor, open, rect => {
    const wide = matchWidth ? Math.max(rect.width, width) : width
    const left = align === 'right' ? rect.right - wide : rect.left
    return { top: Math.round(rect.bottom + 4), left: withinWindow(left, wide), width: wide }
  })
}

/** Places something by its anchor and keeps it there while the page scrolls or the window changes. */
export function useAnchored<Place>(
  anchor: Element | null,
  open: boolean,
  place: (anchor: DOMRect) => Place,
): Place | null {
  const [position, setPosition] = useState<Place | null>(null)
  const latest = useRef(place)
  latest.current = place

  useLayoutEffect(() => {
    if (!anchor || !open) return setPosition(null)
    const update = () => setPosition(latest.current(anchor.getBoundingClientRect()))
    update()
    window.addEventListener('resize', update)
    window.addEventListener('scroll', update, true)
    return () => {
      window.removeEventListener('resize', update)
      window.removeEventListener('scroll', update, true)
    }
  }, [anchor, open])
  return open ? position : null
}

/** The left edge that keeps something so wide inside the window. */
export function withinWindow(left: number, width: number): number {
  return Math.round(Math.max(MARGIN, Math.min(left, window.innerWidth - width - MARGIN)))
}
