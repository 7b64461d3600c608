/*
 * Searches and sorts directory entries and picks the name to show in the user's language.
 * `matching` builds a predicate for each kind of entry from the names of its fields. Sorting picks
 * names through `pickLocalizedName` as well, so the order agrees with the names shown that way.
 */
import { searchKey, textKey } from '../identity/name-key.ts'
import type { UiLanguage } from '../text-lookup.ts'
import type { DirectoryAccount, DirectoryContact, DirectoryPerson } from './directory.ts'

export function pickLocalizedName(language: UiLanguage, nameJa: string, nameEn: string): string {
  return language === 'ja' ? nameJa || nameEn : nameEn || nameJa
}

export function secondaryName(language: UiLanguage, nameJa: string, nameEn: string): string | null {
  const other = language === 'ja' ? nameEn : nameJa
  // With 'ja', an empty Japanese name and 'Sato' in English, the shown name is already 'Sato', so
  // the result is null and the name isn't repeated.
  return other && other !== pickLocalizedName(language, nameJa, nameEn) ? other : null
}

const matching =
  <Field extends string>(...fields: Field[]) =>
  (entry: Record<Field, string>, query: string): boolean => {
    // An empty key matches every entry. The key must lie within one field, so a query can't span a
    // name and a title.
    const wanted = searchKey(query)
    return !wanted || fields.some(name => textKey(entry[name]).includes(wanted))
  }

type Matcher<Entry> = (entry: Entry, query: string) => boolean
const names = ['nameJa', 'nameEn', 'kana'] as const

export const matchesEmployee: Matcher<DirectoryPerson> = matching(
  ...names,
  'titleJa',
  'titleEn',
  'teamName',
  'email',
  'locationJa',
  'locationEn',
)
export const matchesContact: Matcher<DirectoryContact> = matching(
  ...names,
  'titleJa',
  'titleEn',
  'accountNameJa',
  'accountNameEn',
  'departmentJa',
  'departmentEn',
  'email',
)
export const matchesAccount: Matcher<DirectoryAccount> = matching(
  ...names,
  'industryJa',
  'industryEn',
  'hqCityJa',
  'hqCityEn',
  'domain',
)

/** Most readable meetings first, then by the shown name. */
export function sortDirectory<Entry extends { nameJa: string; nameEn: string; readableMeetings: number }>(
  entries: readonly Entry[],
  language: UiLanguage,
): Entry[] {
  // One collator serves the whole sort, as making one for each comparison is slow.
  const { compare } = new Intl.Collator(language)
  const name = (entry: Entry) => pickLocalizedName(language, entry.nameJa, entry.nameEn)
  return entries.toSorted((a, b) => b.readableMeetings - a.readableMeetings || compare(name(a), name(b)))
}
