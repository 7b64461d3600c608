/*
 * Holds the short message beside the settings title and draws it. `useBadge` keeps the state and
 * hands out functions that set it; `Badge` renders whatever is current, or an empty line once the
 * message has passed.
 */
import { Check, CircleAlert } from 'lucide-react'
import type { IpcResult } from '../../bridge/contract.ts'
import { classNames } from '../kit/class-names.ts'
import { usePassing } from '../kit/passing.ts'
import { useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'
import styles from './SettingsPage.module.css'

const SAVED_MS = 2000
const REFUSED_MS = 8000

interface BadgeState {
  text: string
  failed: boolean
  /** The reason as the system words it. */
  detail?: string
}

/** Shows beside the page's title what came of the last change. */
export function useBadge() {
  const t = useTranslate()
  // The time is worked out from the message itself: a success gets 2000 ms, a failure 8000 ms, as
  // it has a reason to read.
  const [badge, setBadge] = usePassing<BadgeState>(({ failed }) => (failed ? REFUSED_MS : SAVED_MS))
  const showInfo = (text: string) => setBadge({ text, failed: false })
  const showFailure = (text: string, detail?: string) => setBadge({ text, failed: true, detail })
  return {
    badge,
    showInfo,
    showFailure,
    /** "Saved", or why it isn't; `quiet` keeps a success to itself. */
    showOutcome: (result: IpcResult<unknown>, quiet = false) => {
      // `quiet` is not looked at here, so a failure shows even when the caller asked for silence.
      if (!result.success) showFailure(t('settings.notSaved'), failureReason(result))
      else if (!quiet) showInfo(t('settings.saved'))
    },
  }
}

/**
 * Derived from the hook, so sections that take the function as a prop follow its signature.
 */
export type ShowOutcome = ReturnType<typeof useBadge>['showOutcome']

export function Badge({ badge }: { badge: BadgeState | null }) {
  const Icon = badge?.failed ? CircleAlert : Check
  // The paragraph stays in place without a badge: screen readers announce changes inside a status
  // region that already exists more dependably than a region that appears with its text.
  return (
    <p role="status" className={classNames(styles.badge, badge?.failed && styles.failed)}>
      {badge && (
        <>
          <Icon size={14} aria-hidden />
          <span className={styles.message}>
            <span>{badge.text}</span>
            {badge.detail && <small title={badge.detail}>{badge.detail}</small>}
          </span>
        </>
      )}
    </p>
  )
}
