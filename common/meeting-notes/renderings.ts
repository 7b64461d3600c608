import type { NotesSection } from '../meeting.ts'

export interface TranslationItem {
  id: string
  text: string
}

/** Everything in the notes that has words: each title, then its bullets. */
export function noteItems(sections: readonly NotesSection[]): TranslationItem[] {
  return sections
    .flatMap(({ id, title, bullets }) => [
      { id, text: title },
      ...bullets.map(({ id, text }) => ({ id, text })),
    ])
    .filter(({ text }) => text.trim())
}

export function untranslatedItems(
  sections: readonly NotesSection[],
  rendering: readonly NotesSection[] = [],
): TranslationItem[] {
  const translated = new Set(noteItems(rendering).map(({ id }) => id))
  return noteItems(sections).filter(({ id }) => !translated.has(id))
}

/** What has no translation stays in the language of the notes. */
export function renderSections(
  sections: readonly NotesSection[],
  translations: ReadonlyMap<string, string>,
): NotesSection[] {
  return sections.map(section => ({
    ...section,
    title: translations.get(section.id) ?? section.title,
    bullets: section.bullets.map(bullet => ({ ...bullet, text: translations.get(bullet.id) ?? bullet.text })),
  }))
}
