import { useEffect } from 'react'

export const dictationTourEvent = 'tavrine:dictation-tour'
export const companyTourEvent = 'tavrine:enterprise-tour'
type TourEvent = typeof dictationTourEvent | typeof companyTourEvent

export function replayTour(event: TourEvent): void {
  window.dispatchEvent(new Event(event))
}

export function useReplay(event: TourEvent, start: () => void): void {
  useEffect(() => {
    window.addEventListener(event, start)
    return () => window.removeEventListener(event, start)
  }, [event, start])
}
