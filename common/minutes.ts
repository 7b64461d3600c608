/*
 * Fixes the choices and request shapes for exporting the minutes of meetings, with two run-time
 * checks beside them. The types of formats and scopes are derived from constant arrays. One check
 * tests the chosen options, the other whether a transcript line has anything to export.
 */
import type { StoredLine } from './meeting.ts'

/**
 * A format added here widens MinutesFormat and passes isMinutesOptions without another edit.
 */
export const minutesFormats = ['pdf', 'docx', 'xlsx', 'md'] as const
export type MinutesFormat = (typeof minutesFormats)[number]
/**
 * isMinutesOptions repeats both literals, so a new language has to be added there too.
 */
export type MinutesLanguage = 'ja' | 'en'

/** How many of the newest meetings an archive takes. */
export const MINUTES_BULK_SCOPES = [5, 10, 25, 50, 'all'] as const
export type BulkScope = (typeof MINUTES_BULK_SCOPES)[number]
export const MINUTES_BULK_MAX = 200
export const MINUTES_MAX_BODY_BYTES = 4_400_000

export type MinutesErrorCode =
  | 'failed'
  | 'no_transcript'
  | 'too_large'
  | 'sign_in_required'
  | 'rate_limited'
  | 'timeout'
  | 'offline'
  | 'save_failed'

export interface MinutesOptions {
  format: MinutesFormat
  lang: MinutesLanguage
}

export interface BulkExportRequest extends MinutesOptions {
  scope: BulkScope
}

export interface BulkProgress {
  done: number
  total: number
}

/** What the backend makes one document from. */
export interface MinutesExportRequest extends MinutesOptions {
  meeting: {
    id: string
    title: string
    date: string
    durationSec: number | null
    summary: string | null
    speakers: Array<{ id: number; label: string }>
    utterances: Array<{ speaker_id: number; start: number; end: number | null; text: string }>
  }
}

/**
 * Missing options fail, as no format equals undefined. The plain boolean result doesn't narrow the
 * caller's type.
 */
export function isMinutesOptions(options: Partial<MinutesOptions> | undefined): boolean {
  return (
    minutesFormats.some(format => format === options?.format) &&
    (options?.lang === 'ja' || options?.lang === 'en')
  )
}

/**
 * Only an explicit false marks a line as unfinished; one without the flag passes.
 */
export function isExportableLine({ is_final, text }: StoredLine): boolean {
  return is_final !== false && typeof text === 'string' && text.trim() !== ''
}
