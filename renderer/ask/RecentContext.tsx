/*
 * Offers recent meetings and people, three of each at most, as chips that open the meeting or the
 * contact. recentVaultItems picks them from the vault and the meeting list, and a line divides the
 * two groups only if both have entries.
 */
import { CalendarDays, User } from 'lucide-react'
import { useMemo } from 'react'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { recentVaultItems } from '../contacts/model/contact-rows.ts'
import { Chip } from '../kit/Chip.tsx'
import { SectionLabel } from '../memory/display/Sections.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { openContact, openMeeting } from '../store/navigation.ts'
import { useTranslate } from '../texts/language.tsx'
import { shownTitle } from '../texts/shown-title.ts'
import styles from './VaultHome.module.css'

export function RecentContext({ store }: { store: VaultStore }) {
  const t = useTranslate()
  const all = useMeetingStore(state => state.meetings)
  // Picked again only when the store or the meeting list is a new object. A change made in place
  // would leave the old chips standing.
  const { meetings, people } = useMemo(
    () => recentVaultItems(store, all, { meetingLimit: 3, peopleLimit: 3 }),
    [store, all],
  )
  // With neither meetings nor people, the label would stand alone.
  if (meetings.length + people.length === 0) return null
  return (
    <div className={styles.recent}>
      <SectionLabel>{t('vaultBrowser.recentContext')}</SectionLabel>
      {meetings.map(meeting => (
        <Chip
          key={meeting.id}
          icon={CalendarDays}
          title={t('vaultBrowser.recentMeetings')}
          onClick={() => openMeeting(meeting.id)}
        >
          {shownTitle(meeting.title)}
        </Chip>
      ))}
      {meetings.length > 0 && people.length > 0 && <hr />}
      {people.map(({ id, name }) => (
        <Chip key={id} icon={User} title={t('vaultBrowser.recentPeople')} onClick={() => openContact(id)}>
          {name}
        </Chip>
      ))}
    </div>
  )
}
