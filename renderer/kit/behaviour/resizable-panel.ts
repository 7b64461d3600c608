/*
 * Holds a panel's size between two limits and changes it by dragging, by a double click on the
 * handle or when the window is resized. Each drag has its own AbortController in `drag`: its
 * signal takes the window listeners away, and its abort handler restores the page's style and
 * stores the last size.
 */
import { type PointerEvent, useCallback, useEffect, useRef, useState } from 'react'
import { readStored, writeStored } from '../page-storage.ts'

interface ResizablePanelOptions {
  storageKey: string
  defaultSize: number
  min: number
  /** Asked whenever the size changes; must keep its identity between renders. */
  max: () => number
  axis: 'x' | 'y'
}

/** The size of a panel whose top or left edge the user drags. It is remembered in page storage. */
export function useResizablePanel({ storageKey, defaultSize, min, max, axis }: ResizablePanelOptions) {
  // The minimum wins over a smaller maximum: with min 200 and max() 150, any size becomes 200.
  const clamp = useCallback((size: number) => Math.max(min, Math.min(max(), size)), [min, max])
  const [size, setSize] = useState(() => {
    const stored = Number.parseFloat(readStored(storageKey) ?? '')
    return clamp(Number.isFinite(stored) ? stored : defaultSize)
  })
  const [dragging, setDragging] = useState(false)
  const drag = useRef<AbortController | null>(null)

  const reclamp = useCallback(() => {
    // Nothing is stored here, so a window that is small for a while leaves the remembered size
    // alone.
    if (!drag.current) setSize(clamp)
  }, [clamp])
  useEffect(() => {
    window.addEventListener('resize', reclamp)
    return () => window.removeEventListener('resize', reclamp)
  }, [reclamp])
  useEffect(() => () => drag.current?.abort(), [])

  function keep(next: number) {
    setSize(next)
    writeStored(storageKey, String(Math.round(next)))
  }

  function onHandlePointerDown(press: PointerEvent) {
    press.preventDefault()
    // Must come before the new controller is set, since the abort handler clears `drag.current`.
    drag.current?.abort()
    drag.current = new AbortController()
    const { signal } = drag.current
    const coordinate = axis === 'y' ? 'clientY' : 'clientX'
    const { style } = document.body
    const { cursor, userSelect } = style
    let latest = size
    Object.assign(style, { cursor: axis === 'y' ? 'row-resize' : 'col-resize', userSelect: 'none' })
    setDragging(true)
    signal.addEventListener('abort', () => {
      Object.assign(style, { cursor, userSelect })
      drag.current = null
      setDragging(false)
      keep(latest)
    })
    const move = (event: globalThis.PointerEvent) => {
      // Measured from the press: size 300, pressed at 500 and now at 460, gives 340 before the
      // limits.
      latest = clamp(size + press[coordinate] - event[coordinate])
      setSize(latest)
    }
    window.addEventListener('pointermove', move, { signal })
    for (const end of ['pointerup', 'pointercancel']) {
      window.addEventListener(end, () => drag.current?.abort(), { signal })
    }
  }

  return { size, dragging, reclamp, onHandlePointerDown, onHandleDoubleClick: () => keep(clamp(defaultSize)) }
}
