/*
 * Shows who may open one meeting as a chip with a menu of levels, next to the meeting's category
 * and any suggested category. useMeetingVisibility holds the record and makes the changes; the
 * component turns that record into a label, an icon and ticks, and itself keeps only whether the
 * colleague dialog is open. A level picked in the menu goes straight to chooseLevel, while picking
 * people goes through the dialog, which saves by its own call and then reports back through
 * queued.
 */
import { Building2, ChevronDown, CircleHelp, Lock, UserPlus } from 'lucide-react'
import { useState } from 'react'
import { categoryLabel, findCategory } from '../../../common/company/categories.ts'
import type { MemberMe } from '../../../common/company/identity.ts'
import { isUuid } from '../../../common/company/ids.ts'
import { visibilityOptions } from '../../../common/company/visibility.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { Menu, MenuItem, MenuLabel } from '../../kit/Menu.tsx'
import { askCompany } from '../company-api.ts'
import { useCompanyMember } from '../company-store.ts'
import { useCompanyTexts } from '../controls/texts.ts'
import styles from './access.module.css'
import { CompanyCategoryChip, visibilityIcons } from './Badges.tsx'
import { MeetingAccessDialog } from './MeetingAccessDialog.tsx'
import { useMeetingVisibility } from './meeting-visibility.ts'

/** Who in the company may open one of the user's own meetings. */
export function VisibilityChip({ meetingId }: { meetingId: string }) {
  const me = useCompanyMember()
  // The key remounts the chip for another meeting, so an open dialog or a passing status doesn't
  // carry over. An ID that isn't a UUID renders nothing, and its visibility isn't asked for.
  return me && isUuid(meetingId) ? <MemberChip key={meetingId} me={me} meetingId={meetingId} /> : null
}

function MemberChip({ me, meetingId }: { me: MemberMe; meetingId: string }) {
  const { t, lang, org, counted } = useCompanyTexts()
  // The rest object gathers the functions that act on the meeting: chooseLevel, queued,
  // confirmSuggestion and dismissSuggestion.
  const { record, isUnknown, people, suggestion, busy, status, ...change } = useMeetingVisibility(
    me,
    meetingId,
  )
  const [picking, setPicking] = useState(false)
  // Nothing shows while the first answer is pending. After a failed read the chip does appear, as
  // unknown, and its menu stays usable, because chooseLevel queues the choice when there is no
  // record. This return has to stay below the hooks, which must run in the same order on every
  // render.
  if (!record && !isUnknown) return null

  // Null for a default as well as for an unknown record, so neither ticks a level in the menu; the
  // icon tells the two apart.
  const visibility = record && !record.isDefault ? record.visibility : null
  // The stored level "participants" covers two menu entries. With two people in the list the
  // colleagues entry is ticked; with none, the plain "participants" entry is.
  const hasPeople = visibility === 'participants' && people.length > 0
  const categoryId = record?.category ?? null
  const category = findCategory(me.policy.restricted_categories, categoryId)
  // a category that the company has dropped limits nothing
  const categoryRule = category?.visibility ?? null
  // The order of the cases matters: without a record there is no visibility to read, and chosen
  // people must be caught before the stored level, which would give the plain "participants"
  // label. A default of "team" gets the team label wrapped in the company default text.
  const level = () => {
    if (!record) return t('company.meetingAccess.chip', { level: t('company.meetingAccess.unknown') })
    if (hasPeople) return t('company.meetingAccess.levels.people')
    const shown = t(`company.visibility.${record.visibility}`)
    return record.isDefault ? t('company.visibility.companyDefault', { level: shown }) : shown
  }
  const chip = (
    <Chip
      icon={visibility ? visibilityIcons[visibility] : record ? Building2 : CircleHelp}
      className={styles.level}
      data-level={visibility ?? undefined}
      title={t('company.visibility.label')}
      disabled={busy}
    >
      {level()}
      <ChevronDown size={13} aria-hidden />
    </Chip>
  )
  return (
    <div className={layout.wrap}>
      <Menu trigger={chip} className={styles.menu}>
        <MenuLabel>{t('company.visibility.label')}</MenuLabel>
        {visibilityOptions({
          role: me.role,
          current: record?.visibility ?? 'participants',
          categoryRule,
        }).map(({ value, locked }) => (
          <MenuItem
            key={value}
            icon={visibilityIcons[value]}
            checked={value === visibility && !hasPeople}
            disabled={locked}
            onSelect={() => void change.chooseLevel(value)}
          >
            <Described label={t(`company.visibility.${value}`)}>
              {locked ? t('company.visibility.lockedOption') : t(`company.visibility.${value}Desc`, { org })}
            </Described>
            {locked && <Lock size={13} aria-hidden />}
          </MenuItem>
        ))}
        <MenuItem icon={UserPlus} checked={hasPeople} onSelect={() => setPicking(true)}>
          <Described label={t('company.meetingAccess.levels.people')}>
            {hasPeople
              ? counted(people.length, 'company.meetingAccess.peopleOne', 'company.meetingAccess.peopleCount')
              : t('company.meetingAccess.desc.people')}
          </Described>
        </MenuItem>
        {categoryRule && (
          <MenuLabel>
            {categoryLabel(category, categoryId, lang)}
            {lang === 'ja' ? '。' : '. '}
            {t('company.visibility.locked', { vis: t(`company.visibility.${categoryRule}`) })}
          </MenuLabel>
        )}
        {record?.isDefault && <MenuLabel>{t('company.visibility.defaultNote')}</MenuLabel>}
      </Menu>
      <CompanyCategoryChip category={categoryId} />
      {suggestion && (
        <span
          className={styles.suggestion}
          title={t('company.category.suggestedHint', {
            vis: t(`company.visibility.${suggestion.visibility}`),
          })}
        >
          {t('company.category.suggested', { name: categoryLabel(suggestion, null, lang) })}
          <Button
            variant="accentSoft"
            size="xs"
            disabled={busy}
            onClick={() => void change.confirmSuggestion(suggestion.id)}
          >
            {t('company.category.confirm')}
          </Button>
          <Button variant="ghost" size="xs" disabled={busy} onClick={() => void change.dismissSuggestion()}>
            {t('company.category.dismiss')}
          </Button>
        </span>
      )}
      {status && (
        <span role="status" className={classNames(layout.small, status.kind === 'error' && layout.danger)}>
          {status.text}
        </span>
      )}
      {picking && (
        <MeetingAccessDialog
          me={me}
          initial={{ visibility: 'participants', participants: people }}
          startOnPeople
          save={choice => askCompany(company => company.queueVisibility(meetingId, choice))}
          onSaved={(outcome, choice) => {
            // The dialog has already sent the choice through askCompany, outside the hook, so
            // queued only brings the hook's record and status up to date.
            setPicking(false)
            change.queued(outcome, choice)
          }}
          onClose={() => setPicking(false)}
        />
      )}
    </div>
  )
}

function Described({ label, children }: { label: string; children: string }) {
  return (
    <span className={styles.option}>
      {label}
      <span className={styles.description}>{children}</span>
    </span>
  )
}
