/*
 * Draws the small tags that tell who may see a company meeting and which category it has.
 * `MeetingTitle` sets them beside the title. Both accept null and then render nothing, so a caller
 * needn't check first. The access chips take their icons from the same map as the visibility tag.
 */
import { Building2, Crown, Lock, type LucideIcon, ShieldCheck, Tag as TagIcon, Users } from 'lucide-react'
import { categoryLabel, findCategory } from '../../../common/company/categories.ts'
import type { CompanyMeetingSummary } from '../../../common/company/meetings.ts'
import type { VisibilityLevel } from '../../../common/company/visibility.ts'
import { Tag } from '../../kit/Chip.tsx'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { shownTitle } from '../../texts/shown-title.ts'
import { useCompanyMember } from '../company-store.ts'
import styles from './access.module.css'

/**
 * The `Record` type demands an entry for each level, so a level added to `VisibilityLevel` won't
 * compile without an icon.
 */
export const visibilityIcons: Record<VisibilityLevel, LucideIcon> = {
  participants: Lock,
  executive: Crown,
  team: Users,
  company: Building2,
}

export function VisibilityBadge({ visibility }: { visibility: VisibilityLevel | null }) {
  const t = useTranslate()
  if (!visibility) return null
  // `data-level` carries the untranslated level, so a style can tell the levels apart in any
  // language.
  return (
    <Tag icon={visibilityIcons[visibility]} className={styles.level} data-level={visibility}>
      {t(`company.visibility.${visibility}`)}
    </Tag>
  )
}

/** A category that the policy doesn't list shows as its id. */
export function useCategoryLabel(id: string | null | undefined): string {
  // Undefined without a member; the lookup then has no list to search.
  const categories = useCompanyMember()?.policy.restricted_categories
  return categoryLabel(findCategory(categories, id), id ?? null, useLanguage().lang)
}

export function CompanyCategoryChip({ category }: { category: string | null | undefined }) {
  const t = useTranslate()
  // Comes before the return for a missing category, because React needs the same hooks in the same
  // order on every render.
  const label = useCategoryLabel(category)
  if (!category) return null
  return (
    <Tag tone="warn" icon={TagIcon} title={t('company.category.tag')}>
      <span className="for-screen-readers">{t('company.category.tag')}: </span>
      {label}
    </Tag>
  )
}

export function ProtectedMeetingBadge() {
  const t = useTranslate()
  return <Tag icon={ShieldCheck}>{t('company.meetings.protectedTitle')}</Tag>
}

export function MeetingTitle({ meeting }: { meeting: CompanyMeetingSummary }) {
  // The title's direction is set by its own text and stays within its span, so a right-to-left
  // title doesn't reorder the tags after it.
  return (
    <>
      <span dir="auto">{shownTitle(meeting.title)}</span>
      <CompanyCategoryChip category={meeting.category} />
      <VisibilityBadge visibility={meeting.visibility} />
    </>
  )
}
