/*
 * Draws the first step of the deletion dialog: one radio button per scope and, for unlinking, a
 * list of meetings to tick. It holds no choice of its own; each click copies the current one with
 * a single change and hands it to `onChange`, so the controls move only when the parent passes the
 * new choice back. Scopes can be picked before the preview has arrived, and their figures appear
 * once it has.
 */
import { Archive, Sparkles, Trash2, Unlink } from 'lucide-react'
import { useId } from 'react'
import type { DeletionPreview, DeletionScope } from '../../../../common/memory/edits.ts'
import type { EntityMeeting } from '../../../../common/memory/views.ts'
import layout from '../../../kit/layout.module.css'
import { useTranslate } from '../../../texts/language.tsx'
import { useShortDate } from '../../display/Links.tsx'
import { MutedNote } from '../../display/Sections.tsx'
import styles from './DeleteContactDialog.module.css'
import { scopeCounts } from './deletion-rules.ts'

/**
 * `meetingIds` has a meaning only when the scope is `unlink_meetings` and `allMeetings` is off.
 * Otherwise the ids are kept but ignored.
 */
export interface DeletionChoice {
  scope: DeletionScope
  allMeetings: boolean
  meetingIds: string[]
}

/**
 * The order here is the order on screen, from hiding to erasing. `as const` keeps the exact
 * strings, which serve both as scopes and as parts of text keys.
 */
const scopes = [
  ['remove_from_vault', 'removeDesc', Archive],
  ['unlink_meetings', 'unlinkDesc', Unlink],
  ['delete_ai_memories', 'deleteAiDesc', Sparkles],
  ['permanent', 'permanentDesc', Trash2],
] as const

interface ScopeChoiceProps {
  name: string
  preview: DeletionPreview | undefined
  meetings: EntityMeeting[]
  choice: DeletionChoice
  onChange: (choice: DeletionChoice) => void
}

export function ScopeChoice({ name, preview, meetings, choice, onChange }: ScopeChoiceProps) {
  const t = useTranslate()
  const shortDate = useShortDate()
  // Radio buttons exclude each other by name, so an id unique to this instance keeps them apart
  // from other groups on the page.
  const group = useId()
  const { allMeetings, meetingIds } = choice
  // Builds a new array each time: toggling `a` in [a, b] gives [b], and toggling it again gives
  // [b, a]. Removing the last id is allowed here; the dialog then refuses to go on.
  const toggleMeeting = (id: string) =>
    onChange({
      ...choice,
      meetingIds: meetingIds.includes(id) ? meetingIds.filter(each => each !== id) : [...meetingIds, id],
    })
  // Ticking the box for all meetings hides the list without emptying `meetingIds`, so earlier
  // ticks are back when it is cleared. If `meetings` is empty there is nothing to tick, and the
  // dialog can only go on with all meetings or another scope.
  return (
    <>
      <div role="radiogroup" aria-label={t('memory.deletion.stepChoose')} className={layout.list}>
        {scopes.map(([scope, description, Icon]) => (
          <label key={scope} className={`${layout.box} ${styles.scope}`} data-scope={scope}>
            <Icon size={16} strokeWidth={1.75} aria-hidden />
            <span className={styles.about}>
              <span className={layout.strong}>{t(`memory.deletion.${scope}`)}</span>
              <span className={layout.soft}>{t(`memory.deletion.${description}`, { name })}</span>
              {preview && (
                <span className={layout.meta}>
                  {scopeCounts(scope, preview)
                    .map(({ key, params }) => t(key, params))
                    .join(' · ')}
                </span>
              )}
            </span>
            <input
              type="radio"
              name={group}
              checked={scope === choice.scope}
              onChange={() => onChange({ ...choice, scope })}
            />
          </label>
        ))}
      </div>
      {choice.scope === 'unlink_meetings' && (
        <div className={styles.meetings}>
          <label className={layout.checkRow}>
            <input
              type="checkbox"
              checked={allMeetings}
              onChange={() => onChange({ ...choice, allMeetings: !allMeetings })}
            />
            {t('memory.deletion.allMeetings')}
          </label>
          {!allMeetings &&
            meetings.map(({ meetingId, title, date }) => (
              <label key={meetingId} className={layout.checkRow}>
                <input
                  type="checkbox"
                  checked={meetingIds.includes(meetingId)}
                  onChange={() => toggleMeeting(meetingId)}
                />
                <span className={layout.oneLine}>{title}</span>
                <span className={layout.date}>{shortDate(date)}</span>
              </label>
            ))}
        </div>
      )}
      <MutedNote>{t('memory.deletion.keptAlways')}</MutedNote>
    </>
  )
}
