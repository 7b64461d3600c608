/*
 * Brings a stored note row into one fixed shape and makes the copy that preserves a version lost
 * in a conflict. The copy gets a marked title in the given language, taken from the note's title,
 * its text or a default, in that order.
 */
import type { MemoryLanguage } from '../memory/records.ts'
import { noteTitleFromMarkdown } from './note-text.ts'

/** Stored in titles that every device sees, so both languages' suffixes are recognised everywhere. */
const CONFLICT_COPY_SUFFIX = { en: ' (conflict copy)', ja: '（競合したコピー）' }
const UNTITLED_NOTE_TITLE = { en: 'Untitled', ja: '無題' }

export interface NoteVersion {
  title: string | null
  markdown: string
  projectId: string | null
  pinned: boolean
  deleted: boolean
}

type NoteFields = Partial<
  Record<'title' | 'markdown' | 'text' | 'project_id' | 'pinned' | 'deleted_at', unknown>
>

/** A missing row counts as a deleted note. */
export function noteVersion(row: NoteFields | null | undefined): NoteVersion {
  // A value of another type counts as missing, so a "markdown" that isn't a string falls back to
  // "text".
  const text = (value: unknown) => (typeof value === 'string' ? value : null)
  return {
    title: text(row?.title),
    markdown: text(row?.markdown) ?? text(row?.text) ?? '',
    projectId: text(row?.project_id),
    pinned: Boolean(row?.pinned),
    deleted: !row || Boolean(row.deleted_at),
  }
}

export function conflictCopyOf(lost: NoteVersion, lang: MemoryLanguage): NoteVersion {
  const title = conflictCopyTitle(lost.title?.trim() || noteTitleFromMarkdown(lost.markdown), lang)
  // The copy stays in its project but is neither pinned nor deleted, even if the lost version was.
  return { ...lost, title, pinned: false, deleted: false }
}

export function conflictCopyTitle(title: string | null, lang: MemoryLanguage): string {
  const text = title?.trim() || UNTITLED_NOTE_TITLE[lang]
  // A suffix in either language prevents a second one: "Plan (conflict copy)" stays the same for
  // "ja".
  const isCopy = Object.values(CONFLICT_COPY_SUFFIX).some(suffix => text.endsWith(suffix.trim()))
  return isCopy ? text : text + CONFLICT_COPY_SUFFIX[lang]
}
