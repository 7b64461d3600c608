/*
 * Converts restricted categories between the stored form and the editor's draft. `categoryDraft`
 * joins the keywords into one text; `categoriesFromDrafts` splits them again, trims the labels and
 * gives new rows an id. `withOwnChanges` uses that round trip to merge an admin's edits into a
 * list that may have changed since it was read.
 */
import type { UiLanguage } from '../text-lookup.ts'
import { list, oneOf, record, text } from './readers.ts'

export const MAX_CATEGORIES = 20
export const MAX_CATEGORY_TEXT = 60
const MAX_KEYWORDS = 30

export const categoryVisibilities = ['participants', 'executive'] as const

export const readCategory = record({
  id: text,
  label_ja: text,
  label_en: text,
  keywords: list(text),
  visibility: oneOf(categoryVisibilities, 'participants'),
})
/** A sensitive kind of meeting; `visibility` is the widest level that such a meeting may have. */
export type RestrictedCategory = ReturnType<typeof readCategory>

export function findCategory(
  categories: readonly RestrictedCategory[] | undefined,
  id: string | null | undefined,
): RestrictedCategory | null {
  return (id && categories?.find(category => category.id === id)) || null
}

export function categoryLabel(
  category: RestrictedCategory | null,
  fallback: string | null,
  language: UiLanguage,
): string {
  if (!category) return fallback ?? ''
  return (language === 'ja' && category.label_ja) || category.label_en || category.id
}

export function categorySlug(label: string, taken: readonly string[]): string {
  const words =
    label
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '_')
      .replace(/^_|_$/g, '') || 'category'
  // A leading run of other characters becomes 'c_', so '2024 Plan' goes from '2024_plan' to
  // 'c_plan'. A label without a-z or digits has already become 'category'.
  const base = words.replace(/^[^a-z]+/, 'c_').slice(0, 36)
  let candidate = base.length >= 2 ? base : `${base}_x`
  // The cut to 33 keeps the id within 36 characters for counters up to 99; a second 'category'
  // becomes 'category_2'.
  for (let counter = 2; taken.includes(candidate); counter++) candidate = `${base.slice(0, 33)}_${counter}`
  return candidate
}

export function parseCategoryKeywords(typed: string): string[] {
  const pieces = typed
    .split(/[,、\r\n]/)
    .map(piece => piece.trim())
    .filter(piece => piece.length > 0 && piece.length <= MAX_CATEGORY_TEXT)
  // Duplicates go before the cut, so they don't use up places. A piece that is too long was
  // dropped above, not shortened.
  return [...new Set(pieces)].slice(0, MAX_KEYWORDS)
}

/** A row of the editor: a new one has no id yet, and the keywords are one text. */
export type CategoryDraft = Omit<RestrictedCategory, 'keywords'> & { keywords: string }

export function categoryDraft(category: RestrictedCategory): CategoryDraft {
  return { ...category, keywords: category.keywords.join(', ') }
}

export function categoriesFromDrafts(drafts: readonly CategoryDraft[]): RestrictedCategory[] {
  const taken: string[] = []
  return drafts.map(draft => {
    const id = draft.id || categorySlug(draft.label_en, taken)
    taken.push(id)
    return {
      id,
      label_ja: draft.label_ja.trim(),
      label_en: draft.label_en.trim(),
      visibility: draft.visibility,
      keywords: parseCategoryKeywords(draft.keywords),
    }
  })
}

/** The company's list as it is `now`, with what one admin changed in the list that they had `read`. */
export function withOwnChanges(
  read: readonly RestrictedCategory[],
  own: readonly RestrictedCategory[],
  now: readonly RestrictedCategory[],
): RestrictedCategory[] {
  // Both sides take the draft round trip, so stray spaces or repeated keywords don't count as a
  // change.
  const tidy = (category: RestrictedCategory | null) =>
    category && JSON.stringify(categoriesFromDrafts([categoryDraft(category)]))
  const kept = own.flatMap(category => {
    const isChanged = tidy(category) !== tidy(findCategory(read, category.id))
    // An unchanged entry follows `now` and goes if it was removed there; a changed or new one wins
    // over `now`.
    return isChanged ? category : (findCategory(now, category.id) ?? [])
  })
  // Entries in neither `read` nor `own` were added meanwhile and are kept; one in `read` but not
  // in `own` was deleted by the admin and stays out.
  return [...kept, ...now.filter(({ id }) => !findCategory(read, id) && !findCategory(own, id))]
}
