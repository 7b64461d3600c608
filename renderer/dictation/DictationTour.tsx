/*
 * Shows a short tour that points first at the sidebar entry and then at a part of the dictation
 * page. `DictationTour` decides whether the tour runs; `CurrentStep` works out what to point at
 * from the current view and what is on the page, so no step number is stored. Finishing, putting
 * it off and clicking the set-up target all go through `end`, which marks the tour as done.
 */
import { useCallback, useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import { useWindowEvent } from '../kit/behaviour/window-event.ts'
import { type AppView, useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import {
  COMPANY_TOUR,
  DICTATION_TOUR,
  findNamed,
  frameOf,
  isDialogOpen,
  scrollToTarget,
  useMeasured,
} from '../tours/measure.ts'
import { isDictationTourDone, markDictationTourDone } from '../tours/progress.ts'
import { dictationTourEvent } from '../tours/replay.ts'
import { TourOverlay } from '../tours/TourOverlay.tsx'
import { useDictationState } from './dictation-state.ts'
import { holdVariant, useBindingLabel } from './keys/trigger-text.ts'

const CARD = { width: 320, height: 172 }

/**
 * Element names for each step, in order of preference: the first one found on the page is used.
 */
const dictationTourTargets = {
  nav: ['sidebar-dictation'],
  setup: ['dictation-page-setup', 'dictation-page-turn-on'],
  ready: ['dictation-steps'],
}
type Step = keyof typeof dictationTourTargets

const targetOf = (step: Step) => dictationTourTargets[step].map(findNamed).find(Boolean)

/**
 * On the dictation page 'setup' wins over 'ready' if both have a target, and without either there
 * is no step. Every other view points at the sidebar.
 */
function dictationTourStep(view: AppView): Step | undefined {
  return view === 'dictation' ? (['setup', 'ready'] as const).find(targetOf) : 'nav'
}

export function DictationTour() {
  const available = useDictationState().state?.available === true
  // a newcomer has a first meeting to hold and to read
  const isWelcome = useMeetingStore(
    ({ currentView, state, meetings }) =>
      currentView === 'dictation' || (currentView === 'home' && state === 'idle' && meetings.length > 0),
  )
  const [active, setActive] = useState(false)
  useEffect(() => {
    // This only ever starts the tour. Going to another view later doesn't stop it; `end` does.
    if (available && isWelcome && !isDictationTourDone() && !bridge()?.isEphemeralProfile) setActive(true)
  }, [available, isWelcome])
  // A replay skips the conditions above, including the one that the tour isn't done yet.
  useWindowEvent(dictationTourEvent, () => setActive(true))
  // Kept stable, because the click listener in `CurrentStep` is attached anew whenever `end`
  // changes.
  const end = useCallback(() => {
    markDictationTourDone()
    setActive(false)
  }, [])
  return active ? <CurrentStep end={end} /> : null
}

function CurrentStep({ end }: { end: () => void }) {
  const t = useTranslate()
  const view = useMeetingStore(store => store.currentView)
  const { state } = useDictationState()
  const holdKey = useBindingLabel(state)('hold') ?? t('dictation.keys.none')
  const shown = useMeasured(
    useCallback(() => {
      // During a meeting or under an open dialog the card is hidden but the tour stays active, so
      // it can come back afterwards.
      const step = view === 'meeting' || isDialogOpen() ? undefined : dictationTourStep(view)
      const target = step && targetOf(step)
      if (!step || !target) return null
      if (step !== 'setup') scrollToTarget(target)
      // the company tour gives way to this one, also when it was drawn first
      const frame = frameOf(target, topmost => !findNamed(COMPANY_TOUR)?.contains(topmost))
      return frame && { step, frame }
    }, [view]),
  )
  const step = shown?.step

  useEffect(() => {
    if (step !== 'setup') return
    const endOnSetup = ({ target }: MouseEvent) => {
      if (dictationTourTargets.setup.some(name => findNamed(name)?.contains(target as Node))) end()
    }
    // Listens in the capture phase, so the click is seen before the button's own handler can stop
    // it or take the button off the page.
    document.addEventListener('click', endOnSetup, true)
    return () => document.removeEventListener('click', endOnSetup, true)
  }, [step, end])

  if (!shown || !state) return null
  const bodies = {
    nav: 'dictation.tour.navBody',
    setup: state.platform === 'darwin' ? 'dictation.tour.setupBody' : 'dictation.tour.setupBodyNoPermissions',
    ready: `dictation.tour.readyBody${holdVariant(state)}`,
  } as const
  // Both steps of the dictation page count as 2 of 2, since a given moment shows only one of them.
  return (
    <TourOverlay
      elementName={DICTATION_TOUR}
      frame={shown.frame}
      window={shown.window}
      card={CARD}
      count={t('dictation.tour.step', { n: step === 'nav' ? 1 : 2, total: 2 })}
      title={t(`dictation.tour.${shown.step}Title`)}
      body={t(bodies[shown.step], { key: holdKey })}
    >
      <Button variant={step === 'ready' ? 'primary' : 'ghost'} size="sm" onClick={end}>
        {t(step === 'ready' ? 'dictation.tour.done' : 'dictation.tour.later')}
      </Button>
      {step === 'nav' && (
        <Button size="sm" onClick={() => useMeetingStore.getState().setCurrentView('dictation')}>
          {t('dictation.tour.show')}
        </Button>
      )}
    </TourOverlay>
  )
}
