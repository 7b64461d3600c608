/*
 * Runs the guided tour of the company features for the signed-in member. MemberTour holds the step
 * number, where null means no tour, and starts it after a delay or on the replay event.
 * CurrentStep brings up the page that a step needs, measures the control to light and draws the
 * card. Ending the tour records the outcome and sets the number back to null.
 */
import { useCallback, useEffect, useState } from 'react'
import type { MemberMe } from '../../../common/company/identity.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { Button } from '../../kit/Button.tsx'
import { useWindowEvent } from '../../kit/behaviour/window-event.ts'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import {
  COMPANY_TOUR,
  DICTATION_TOUR,
  findNamed,
  frameOf,
  isDialogOpen,
  scrollToTarget,
  useMeasured,
} from '../../tours/measure.ts'
import { isCompanyTourDue, recordCompanyTourEnd } from '../../tours/progress.ts'
import { companyTourEvent } from '../../tours/replay.ts'
import { TourOverlay } from '../../tours/TourOverlay.tsx'
import { useCompanyMember, useCompanyStore } from '../company-store.ts'
import { companyStepsFor } from './company-steps.ts'

const CARD = { width: 340, height: 210 }
const START_AFTER_MS = 1500

/**
 * Kept outside the component so that a remount doesn't start the tour again for the same user.
 */
let lastStartedFor: string | undefined

export function CompanyTour() {
  const me = useCompanyMember()
  // The key gives another user a fresh MemberTour, so a step number never carries over from one
  // account to the next.
  return me && <MemberTour key={me.userId} me={me} />
}

function MemberTour({ me }: { me: MemberMe }) {
  const { userId } = me
  const [index, setIndex] = useState<number | null>(null)
  useEffect(() => {
    // These conditions hold back just the automatic start. The replay event below goes straight to
    // step 0 without asking them.
    if (userId === lastStartedFor || bridge()?.isEphemeralProfile || !isCompanyTourDue(userId)) return
    const timer = setTimeout(() => {
      // Set when the timer fires, not when it is scheduled: an unmount within the 1.5 seconds
      // clears the timer and leaves the user free to be started later.
      lastStartedFor = userId
      setIndex(0)
    }, START_AFTER_MS)
    return () => clearTimeout(timer)
  }, [userId])
  useWindowEvent(companyTourEvent, () => setIndex(0))
  return index === null ? null : <CurrentStep me={me} wanted={index} goTo={setIndex} />
}

/**
 * The meeting view counts as recording even when neither audio nor screen is being captured, so
 * the tour keeps away from it too.
 */
const isRecording = (store: ReturnType<typeof useMeetingStore.getState>) =>
  store.isRecordingAudio || store.isRecordingScreen || store.currentView === 'meeting'

function CurrentStep({
  me,
  wanted,
  goTo,
}: {
  me: MemberMe
  wanted: number
  goTo: (index: number | null) => void
}) {
  const t = useTranslate()
  const recording = useMeetingStore(isRecording)
  const steps = companyStepsFor(me.can)
  // The list can shrink while the tour is open if the member's rights change. With wanted at 12
  // and 10 steps left, this shows step 9, the last one.
  const index = Math.min(wanted, steps.length - 1)
  const step = steps[index]
  const isLast = index === steps.length - 1

  useEffect(() => {
    const page = useMeetingStore.getState()
    // Read at the moment the step changes, so that the tour doesn't navigate away from a
    // recording.
    if (isRecording(page)) return
    if (step?.view && step.view !== page.currentView) page.setCurrentView(step.view)
    // companyStepsFor filters without copying, so step stays the same object across renders and
    // this effect runs on a real change of step, not on each render.
    if (step?.companyTab) useCompanyStore.getState().setTab(step.companyTab)
  }, [step])

  const shown = useMeasured(
    useCallback(() => {
      // Null hides the whole card but keeps the step number, so the tour can come back at the same
      // place. The dictation tour takes precedence over this one.
      if (recording || isDialogOpen() || findNamed(DICTATION_TOUR)) return null
      const target = step?.target && findNamed(step.target)
      // A step without a target, or whose control isn't on the page, still shows its card, just
      // with no frame.
      if (!target) return { frame: null }
      scrollToTarget(target)
      return {
        frame: frameOf(target, topmost => topmost !== null && !findNamed(COMPANY_TOUR)?.contains(topmost)),
      }
    }, [step, recording]),
  )
  if (!shown || !step) return null

  // "Later" records 'skipped', while "never" records 'done', the same as finishing the last step.
  const end = (how: 'done' | 'skipped') => {
    recordCompanyTourEnd(me.userId, how)
    goTo(null)
  }
  const params = {
    org: me.org.name,
    role: me.role ? t(`company.roles.${me.role}`) : '',
    guide: me.role ? t(`company.manage.members.roleGuide.${me.role}`) : '',
  }
  return (
    <TourOverlay
      elementName={COMPANY_TOUR}
      frame={shown.frame}
      window={shown.window}
      card={CARD}
      count={t('company.tour.step', { n: index + 1, total: steps.length })}
      title={t(`company.tour.${step.id}.title`, params)}
      body={t(`company.tour.${step.id}.body`, params)}
    >
      {!isLast && (
        <div>
          <Button variant="ghost" size="xs" onClick={() => end('skipped')}>
            {t('company.tour.later')}
          </Button>
          <Button variant="ghost" size="xs" onClick={() => end('done')}>
            {t('company.tour.never')}
          </Button>
        </div>
      )}
      <div>
        {index > 0 && (
          <Button variant="secondary" size="sm" onClick={() => goTo(index - 1)}>
            {t('company.tour.back')}
          </Button>
        )}
        <Button size="sm" onClick={() => (isLast ? end('done') : goTo(index + 1))}>
          {t(isLast ? 'company.tour.done' : 'company.tour.next')}
        </Button>
      </div>
    </TourOverlay>
  )
}
