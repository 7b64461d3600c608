import { pickLocalizedName } from '../../../common/company/directory-search.ts'
import { lookupText, type TextKey } from '../../texts/dictionary.ts'
import { type Translate, useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatShortDate } from '../../texts/short-date.ts'
import { useCompanyMember } from '../company-store.ts'

/** What nearly every company component needs to word itself. */
export function useCompanyTexts() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const counted = (n: number, one: TextKey, many: TextKey) => t(n === 1 ? one : many, { n })
  return {
    t,
    lang,
    org: useCompanyMember()?.org.name || t('company.title'),
    pick: (ja: string, en: string) => pickLocalizedName(lang, ja, en),
    counted,
    meetings: (n: number) => counted(n, 'company.admin.meetingsOne', 'company.admin.meetings'),
    lastMeeting: (time: string) => time && t('company.admin.last', { date: formatShortDate(time, lang) }),
  }
}

/** For a key whose last part comes from the backend, which may know values that the dictionary doesn't. */
export function textIfKnown(t: Translate, key: string): string | undefined {
  return lookupText('en', key) === key ? undefined : t(key as TextKey)
}

export function companyErrorText(t: Translate, code: string): string {
  return (
    textIfKnown(t, `company.manage.errors.${code}`) ??
    textIfKnown(t, `company.errors.${code}`) ??
    t('company.errors.unavailable')
  )
}

/** The facts that are there, on one line. */
export const dotted = (...facts: Array<string | false | null | undefined>) =>
  facts.filter(Boolean).join(' · ')
