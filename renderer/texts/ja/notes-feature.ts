/*
 * Has no Japanese strings; the annotation ties the empty object to English.
 */
import type { notesFeature as English } from '../en/notes-feature.ts'

export const notesFeature: typeof English = {}
