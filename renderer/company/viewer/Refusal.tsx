/*
 * Explains why a meeting can't be shown and offers what the member can still do. The error code is
 * looked up among the final refusals: a match supplies its own icon and texts, and anything else
 * counts as a passing failure with a retry button. For a restricted meeting the detail may add a
 * category and a way to open it in an emergency.
 */
import { CircleAlert, FileX, Lock, ShieldCheck } from 'lucide-react'
import type { CompanyErrorDetail } from '../../../common/company/errors.ts'
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import { CompanyCategoryChip, useCategoryLabel } from '../access/Badges.tsx'
import { askCompany } from '../company-api.ts'
import { useCompanyStore } from '../company-store.ts'
import { Note } from '../controls/Blocks.tsx'
import { companyErrorText } from '../controls/texts.ts'
import styles from './viewer.module.css'

/** Trying again wouldn't change these. */
const finalRefusals = [
  { code: 'restricted', texts: 'restricted', icon: Lock },
  { code: 'protected', texts: 'protected', icon: ShieldCheck },
  { code: 'forbidden', texts: 'forbidden', icon: Lock },
  { code: 'not_found', texts: 'notFound', icon: FileX },
] as const

interface RefusalProps {
  meetingId: string
  error: string
  detail: CompanyErrorDetail | undefined
  onRetry: () => void
}

export function Refusal({ meetingId, error, detail, onRetry }: RefusalProps) {
  const t = useTranslate()
  // For not_found this gives the keys notFoundTitle and notFoundBody. A code outside the list
  // leaves it undefined, which leads to errorTitle, the general error text and the retry button.
  const final = finalRefusals.find(({ code }) => code === error)
  // The detail is read for 'restricted' alone. With another code, or with no detail, both names
  // are undefined and the emergency hint and button stay away.
  const { category, emergencyAvailable } = (error === 'restricted' && detail) || {}
  // Fills the category into the body text, with a neutral wording when there is no label for it.
  const cat = useCategoryLabel(category) || t('company.viewer.restrictedNoCat')
  const Icon = final?.icon ?? CircleAlert
  return (
    <div className={styles.refusal}>
      <Icon size={28} strokeWidth={1.5} aria-hidden />
      <h1 className={layout.title}>{t(`company.viewer.${final?.texts ?? 'error'}Title`)}</h1>
      <CompanyCategoryChip category={category} />
      <Note>{final ? t(`company.viewer.${final.texts}Body`, { cat }) : companyErrorText(t, error)}</Note>
      {emergencyAvailable && <Note>{t('company.viewer.emergencyHint')}</Note>}
      <div className={layout.wrap}>
        <Button data-back variant="secondary" onClick={useCompanyStore.getState().closeMeeting}>
          {t('company.viewer.back')}
        </Button>
        {!final && <Button onClick={onRetry}>{t('company.viewer.retry')}</Button>}
        {emergencyAvailable && (
          <Button onClick={() => void askCompany(company => company.openEmergency(meetingId))}>
            {t('company.viewer.emergencyOpen')}
          </Button>
        )}
      </div>
    </div>
  )
}
