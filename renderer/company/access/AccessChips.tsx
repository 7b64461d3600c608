/*
 * Lets a company member choose who may see a meeting, before a recording starts or while it runs.
 * The three exported components open the same `MeetingAccessDialog` and render nothing without a
 * member. They differ in where the choice comes from and where it goes: the two for the start
 * share the next choice and `applyAccessChoice`, while the live chip reads and queues the
 * visibility of one meeting.
 */
import { CircleHelp } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { succeeded } from '../../../common/company/errors.ts'
import type { VisibilityChoice } from '../../../common/company/visibility.ts'
import { Chip } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { usePassing } from '../../kit/passing.ts'
import { useTranslate } from '../../texts/language.tsx'
import { askCompany, type CompanyApi } from '../company-api.ts'
import { useCompanyMember } from '../company-store.ts'
import { useCompanyQuery } from '../controls/requests.ts'
import styles from './access.module.css'
import { visibilityIcons } from './Badges.tsx'
import {
  applyAccessChoice,
  pickerLevelOf,
  recordAccessPromptConfirmed,
  useNextVisibilityChoice,
} from './choice.ts'
import { MeetingAccessDialog } from './MeetingAccessDialog.tsx'

const STATUS_MS = 4000

/** Asks before a recording starts, until the member has confirmed it a few times. */
export function StartAccessPrompt({ onStart, onClose }: { onStart: () => void; onClose: () => void }) {
  const me = useCompanyMember()
  const choice = useNextVisibilityChoice()
  // A ref, because `start` can run after a slow save and needs the value of that moment, not the
  // one of the render it was created in. The effect sets it on mount, so that it is true again
  // after the extra cleanup of React's StrictMode.
  const isOpen = useRef(false)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])
  // Without a member or a choice neither callback is ever called from here.
  if (!me || !choice) return null
  const start = () => {
    // closed while the default was being saved: that must not start a recording
    if (!isOpen.current) return
    // Reached only after a successful save with the prompt still open, so a cancelled prompt isn't
    // recorded.
    recordAccessPromptConfirmed(me.userId)
    onStart()
  }
  return (
    <MeetingAccessDialog
      me={me}
      initial={choice}
      mode="start"
      offerRemember
      save={applyAccessChoice}
      onSaved={start}
      onClose={onClose}
    />
  )
}

/**
 * Doesn't keep the saved choice itself: saving just closes the dialog, and the chip follows
 * `useNextVisibilityChoice`.
 */
export function StartAccessChip() {
  const t = useTranslate()
  const me = useCompanyMember()
  const choice = useNextVisibilityChoice()
  const [open, setOpen] = useState(false)
  if (!me || !choice) return null
  const close = () => setOpen(false)
  return (
    <div className={layout.wrap}>
      <ChoiceChip choice={choice} elementName="start-access-chip" onClick={() => setOpen(true)} />
      {me.policy.consent_reminder && (
        <span className={layout.small}>{t('company.meetingAccess.consentReminder')}</span>
      )}
      {open && (
        <MeetingAccessDialog
          me={me}
          initial={choice}
          offerRemember
          save={applyAccessChoice}
          onSaved={close}
          onClose={close}
        />
      )}
    </div>
  )
}

/** Changes the running meeting only, never the next one or the default. */
export function LiveAccessChip({ meetingId }: { meetingId: string }) {
  const t = useTranslate()
  const me = useCompanyMember()
  const chosen = useCompanyQuery(
    ['visibility', meetingId, 'chosen'],
    company => chosenFor(company, meetingId).then(succeeded),
    me !== null,
  )
  const [open, setOpen] = useState(false)
  const [status, setStatus] = usePassing<string>(STATUS_MS)
  // Undefined means there is no answer yet and hides the chip. Null means that the choice is
  // unknown or couldn't be read; the chip then says so and still opens the dialog.
  const choice = chosen.error ? null : chosen.data
  if (!me || choice === undefined) return null
  return (
    <>
      <ChoiceChip choice={choice} onClick={() => setOpen(true)} />
      {status && (
        <span role="status" title={status} className={`${layout.small} ${layout.oneLine}`}>
          {status}
        </span>
      )}
      {open && (
        <MeetingAccessDialog
          me={me}
          initial={choice}
          save={next => askCompany(company => company.queueVisibility(meetingId, next))}
          onSaved={(outcome, next) => {
            // Puts the saved choice into the query's data, so the chip can show it without another
            // request.
            chosen.setData(() => next)
            setOpen(false)
            // Any outcome other than `applied` is announced as queued.
            setStatus(t(`company.meetingAccess.${outcome === 'applied' ? 'appliedNow' : 'queued'}`))
          }}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}

/** Null when it isn't known. */
async function chosenFor(company: CompanyApi, meetingId: string): Promise<VisibilityChoice | null> {
  const stored = await company.visibility(meetingId)
  // A default isn't a choice made for this meeting, so it counts as unknown, just like a failed
  // read. The dialog then opens with nothing ticked.
  if (!stored.ok || stored.data.isDefault) return null
  return { visibility: stored.data.visibility, participants: stored.data.participantUserIds ?? [] }
}

function ChoiceChip({
  choice,
  elementName,
  onClick,
}: {
  choice: VisibilityChoice | null
  /**
   * Ends up as `data-testid`; the live chip has none.
   */
  elementName?: string
  onClick: () => void
}) {
  const t = useTranslate()
  // The text goes by the picker level, worked out from the whole choice, while the icon below goes
  // by `visibility` alone.
  const level = choice
    ? t(`company.meetingAccess.levels.${pickerLevelOf(choice)}`)
    : t('company.meetingAccess.unknown')
  return (
    <Chip
      icon={choice ? visibilityIcons[choice.visibility] : CircleHelp}
      title={t('company.meetingAccess.chipTitle')}
      className={styles.choice}
      data-testid={elementName}
      onClick={onClick}
    >
      {t('company.meetingAccess.chip', { level })}
    </Chip>
  )
}
