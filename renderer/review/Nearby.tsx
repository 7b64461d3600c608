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
  const [height, setHeight] = useState(0)
  useEffect(() => {
    const element = place.current
    if (!element) return
    const observer = new IntersectionObserver(
      entries => {
        const entry = entries.at(-1)
        if (entry?.isIntersecting) setNear(true)
        // somebody may be typing in there
        else if (entry && !element.contains(document.activeElement)) {
          setHeight(entry.boundingClientRect.height)
          setNear(false)
        }
      },
      { scrollMargin: MARGIN },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  const drawn = near || wanted
  return (
    <div ref={place} style={drawn ? undefined : { height: height || guessedHeight }}>
      {drawn && children()}
    </div>
  )
}
