/** What a meeting is called on disk while nobody knows better. */
export const UNTITLED = 'Untitled Meeting'

/** Screens show their own words in place of such a title. */
export function isUntitledTitle(title: string | null | undefined): boolean {
  const text = (title ?? '').trim()
  return text === '' || text === UNTITLED
}
