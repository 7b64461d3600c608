import { type ReactNode, useEffect, useRef, useState } from 'react'

/** Drawn so far outside the window that nobody scrolls faster. */
const MARGIN = '800px'

interface NearbyProps {
  /** Drawn wherever it is. */
  wanted: boolean
  guessedHeight: number
  children: () => ReactNode
}

/** A stretch of a long list that is drawn only near the window, and keeps its height elsewhere. */
export function Nearby({ wanted, guessedHeight, children }: NearbyProps) {
  const place = useRef<HTMLDivElement>(null)
  const [near, setNear] = useState(wanted)
  useEffect(() => {
    const element = place.current
    if (!element) return
    const observer = new IntersectionObserver(
      entries => setNear(Boolean(entries.at(-1)?.isIntersecting) || isInUse(element)),
      { scrollMargin: MARGIN },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  const drawn = near || wanted
  return (
    <div
      ref={place}
      style={{
        contentVisibility: drawn ? 'visible' : 'hidden',
        // the browser remembers how high it was
        containIntrinsicHeight: `auto ${guessedHeight}px`,
      }}
    >
      {drawn && children()}
    </div>
  )
}

/** Somebody may be typing in there, have something open, or have marked a text to copy it. */
function isInUse(element: HTMLElement): boolean {
  // most are empty, and whoever asks for the selection makes the browser lay out the page
  if (!element.hasChildNodes()) return false
  const selection = getSelection()
  return (
    element.contains(document.activeElement) ||
    element.querySelector('[aria-expanded=true]') !== null ||
    (selection?.type === 'Range' && selection.containsNode(element, true))
  )
}
