import type { UiLanguage } from './text-lookup.ts'

/** What a meeting is called on disk while nobody knows better. */
export const UNTITLED = 'Untitled Meeting'

export function isUntitledTitle(title: string | null | undefined): boolean {
  const text = (title ?? '').trim()
  return text === '' || text === UNTITLED
}

/** A title as it reads in that language. */
export function titleIn(language: UiLanguage, title: string | null | undefined): string {
  if (!isUntitledTitle(title)) return title!
  return language === 'ja' ? '無題の会議' : UNTITLED
}
