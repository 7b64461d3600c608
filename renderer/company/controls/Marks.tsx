/*
 * Draws the small marks that stand for people, contacts and accounts: avatars, names in two
 * languages, chips, strength and meeting bars, and links. Values are turned into text through the
 * dictionary and into colour through the tone tables. Only SubjectLink acts on the app, by asking
 * the company store to open a subject, which also records the way back.
 */
import type { ComponentProps } from 'react'
import type { AccountStatus, ContactRole, Strength } from '../../../common/company/directory.ts'
import { secondaryName } from '../../../common/company/directory-search.ts'
import type { SubjectKind } from '../../../common/company/ids.ts'
import { initialsOf } from '../../../common/initials.ts'
import { Tag } from '../../kit/Chip.tsx'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import { useCompanyStore } from '../company-store.ts'
import styles from './Marks.module.css'
import { useCompanyTexts } from './texts.ts'

/**
 * Hidden from screen readers, so the name has to stand next to it as text. The letters scale with
 * the circle: at size 36 they are 14 pixels, rounded from 13.68.
 */
export function InitialsAvatar({
  name,
  size = 36,
  accent = false,
}: {
  name: string
  size?: number
  accent?: boolean
}) {
  return (
    <span
      aria-hidden
      className={classNames(layout.avatar, accent && styles.accent)}
      style={{ width: size, height: size, fontSize: Math.round(size * 0.38) }}
    >
      {initialsOf(name)}
    </span>
  )
}

/** The name in the interface language, then the other one where it differs. */
export function BothNames({ of: { nameJa, nameEn } }: { of: { nameJa: string; nameEn: string } }) {
  const { lang, pick } = useCompanyTexts()
  const other = secondaryName(lang, nameJa, nameEn)
  return (
    <>
      <span>{pick(nameJa, nameEn)}</span>
      {other && <span className={styles.secondary}>{other}</span>}
    </>
  )
}

/**
 * A role that isn't listed gets a chip without a tone.
 */
const roleTones: Partial<Record<ContactRole, 'accent' | 'warn'>> = { champion: 'accent', blocker: 'warn' }

/** Rows leave out "user", which says least. */
export function RoleChips({ roles, withUser = false }: { roles: ContactRole[]; withUser?: boolean }) {
  const t = useTranslate()
  // Duplicates go first because the role is the React key. The roles user, champion, user leave
  // one champion chip, or two chips with withUser.
  return [...new Set(roles)]
    .filter(role => withUser || role !== 'user')
    .map(role => (
      <Tag key={role} tone={roleTones[role]}>
        {t(`company.dir.roles.${role}`)}
      </Tag>
    ))
}

export function StrengthBars({ strength }: { strength: Strength | null }) {
  const t = useTranslate()
  if (!strength) return null
  // Medium gives 2, so bars 1 and 2 are filled and bar 3 is not. The text beside them says the
  // same without relying on the bars.
  const filled = { strong: 3, medium: 2, weak: 1 }[strength]
  return (
    <span className={styles.strength}>
      {[1, 2, 3].map(bar => (
        <span key={bar} data-filled={bar <= filled} />
      ))}
      {t(`company.dir.strength.${strength}`)}
    </span>
  )
}

const statusTones: Partial<Record<AccountStatus, 'accent' | 'warn'>> = { customer: 'accent', stalled: 'warn' }

export function AccountStatusChip({ status }: { status: AccountStatus | null }) {
  const t = useTranslate()
  return status && <Tag tone={statusTones[status]}>{t(`company.dir.status.${status}`)}</Tag>
}

/**
 * The type keeps a click from submitting a surrounding form. Props come last, so a className
 * passed in replaces the link style.
 */
export function LinkButton(props: ComponentProps<'button'>) {
  return <button type="button" className={styles.link} {...props} />
}

/** Plain text for a subject that the directory doesn't hold. */
export function SubjectLink({
  kind,
  to,
}: {
  kind: SubjectKind
  to: { id: string; nameJa: string; nameEn: string }
}) {
  const name = useCompanyTexts().pick(to.nameJa, to.nameEn)
  // An empty id means there is no page to open.
  if (!to.id) return name
  // The store is read at the click, so the link doesn't render again when the store changes.
  return <LinkButton onClick={() => useCompanyStore.getState().openSubject(kind, to.id)}>{name}</LinkButton>
}

export function WeeklyBars<Week extends { meetings: number }>({
  weeks,
  label,
}: {
  weeks: Week[]
  label: (week: Week) => string
}) {
  // At least 1, so that no weeks or only empty ones don't divide by zero. Weeks with 0, 2 and 8
  // meetings get heights of 2, 25 and 100 percent; the 2 percent keeps an empty week visible.
  const scale = Math.max(1, ...weeks.map(({ meetings }) => meetings))
  return (
    <div role="img" aria-label={weeks.map(label).join(', ')} className={styles.bars}>
      {weeks.map((week, index) => (
        <span
          key={index}
          title={label(week)}
          style={{ height: `${Math.max(2, (100 * week.meetings) / scale)}%` }}
        />
      ))}
    </div>
  )
}
