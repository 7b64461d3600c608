/*
 * Offers the company tour again. The button only sends a window event, so it needs no reference to
 * the overlay or its state.
 */
import { Compass } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import { useTranslate } from '../texts/language.tsx'
import { companyTourEvent, replayTour } from './replay.ts'

export function TourReplayButton() {
  const t = useTranslate()
  return (
    <Button variant="ghost" size="sm" onClick={() => replayTour(companyTourEvent)}>
      <Compass size={15} strokeWidth={1.75} aria-hidden />
      {t('company.tour.replay')}
    </Button>
  )
}
