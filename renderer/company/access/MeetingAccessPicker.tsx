/*
 * Offers the access levels that the member's role allows as radio buttons, with a checklist of
 * colleagues under "people". It keeps no choice of its own: the level and the ticked user IDs come
 * in as props, and a click hands a complete new pair to onChange. Colleagues are asked for once
 * "people" is chosen, and the member's own entry is taken out of them.
 */
import { useId } from 'react'
import type { MemberMe } from '../../../common/company/identity.ts'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import { Note } from '../controls/Blocks.tsx'
import { Check, Checklist, toggled } from '../controls/Fields.tsx'
import { useCompanyQuery } from '../controls/requests.ts'
import styles from './access.module.css'
import { type PickerLevel, pickerLevelsForRole } from './choice.ts'

interface MeetingAccessPickerProps {
  me: MemberMe
  /**
   * Passed apart from participants, because "people" with nobody ticked yet can't be told from
   * "private" by the list alone.
   */
  chosen: PickerLevel | null
  /** Ticked while "Specific people" is chosen. */
  participants: string[]
  onChange: (level: PickerLevel, participants: string[]) => void
}

export function MeetingAccessPicker({ me, chosen, participants, onChange }: MeetingAccessPickerProps) {
  const t = useTranslate()
  // A name of its own for each mounted picker, so that two on one page don't form a single radio
  // group.
  const group = useId()
  const org = me.org.name
  const { data, error } = useCompanyQuery(
    ['colleagues'],
    company => company.colleagues(),
    chosen === 'people',
  )
  // Undefined means still loading and shows the loading note; an error gives an empty list, so
  // that note doesn't stay up.
  const colleagues = error ? [] : data?.filter(({ userId }) => userId !== me.userId)
  const hasHolders = me.policy.emergency_access_user_ids.length > 0
  const describe = (level: PickerLevel) =>
    t(`company.meetingAccess.desc.${level === 'private' && hasHolders ? 'privateEmergency' : level}`, { org })

  return (
    <div role="radiogroup" aria-label={t('company.meetingAccess.chipTitle')} className={layout.stack}>
      {pickerLevelsForRole(me.role).map(level => (
        <div key={level}>
          <Check type="radio" name={group} checked={level === chosen} onChange={() => onChange(level, [])}>
            {t(`company.meetingAccess.levels.${level}`)}
            <span className={styles.description}>{describe(level)}</span>
          </Check>
          {level === 'people' && chosen === 'people' && (
            <div className={styles.colleagues}>
              {!colleagues && <Note>{t('company.admin.loading')}</Note>}
              {colleagues?.length === 0 && <Note>{t('company.meetingAccess.noColleagues', { org })}</Note>}
              <Checklist
                options={(colleagues ?? []).map(({ userId, name, email }) => [userId, name || email])}
                checked={participants}
                onToggle={id => onChange('people', toggled(participants, id))}
              />
            </div>
          )}
        </div>
      ))}
      {me.keyMode === 'e2ee' && <Note>{t('company.meetingAccess.zeroAccess', { org })}</Note>}
    </div>
  )
}
