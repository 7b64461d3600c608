/**
 * Sends the window events that ask for a tour to run again.
 */
export const dictationTourEvent = 'tavrine:dictation-tour'
export const companyTourEvent = 'tavrine:enterprise-tour'
type TourEvent = typeof dictationTourEvent | typeof companyTourEvent

export function replayTour(event: TourEvent): void {
  window.dispatchEvent(new Event(event))
}
