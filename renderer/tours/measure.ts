import { useEffect, useState } from 'react'
import { type Box, frameAround, type Size } from './placement.ts'

const MEASURE_EVERY_MS = 300

/** The element names of the two overlays. */
export const DICTATION_TOUR = 'dictation-tour'
export const COMPANY_TOUR = 'company-tour'

export const findNamed = (name: string) => document.querySelector(`[data-testid="${name}"]`)
export const isDialogOpen = () => document.querySelector('[role="dialog"], [role="alertdialog"]') !== null

/** The lit frame of a target, or null when it has no size or `covers` holds for the topmost element at its centre. */
export function frameOf(target: Element, covers: (topmost: Element | null) => boolean): Box | null {
  const { left, top, width, height } = target.getBoundingClientRect()
  if (width === 0 || height === 0) return null
  const topmost = document.elementFromPoint(left + width / 2, top + height / 2)
  return !target.contains(topmost) && covers(topmost) ? null : frameAround({ left, top, width, height })
}

export const scrollToTarget = (target: Element) =>
  target.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/**
 * What `measure` finds, with the window's size. Pages load and move without telling the tour, so it looks again
 * regularly; it renders only when something changed. `measure` must keep its identity between renders.
 */
export function useMeasured<Found extends object>(
  measure: () => Found | null,
): (Found & { window: Size }) | null {
  const [measured, setMeasured] = useState<(Found & { window: Size }) | null>(null)
  useEffect(() => {
    const look = () => {
      const found = measure()
      const next = found && { ...found, window: { width: innerWidth, height: innerHeight } }
      setMeasured(before => (JSON.stringify(before) === JSON.stringify(next) ? before : next))
    }
    look()
    const timer = setInterval(look, MEASURE_EVERY_MS)
    window.addEventListener('resize', look)
    return () => {
      clearInterval(timer)
      window.removeEventListener('resize', look)
    }
  }, [measure])
  return measured
}
