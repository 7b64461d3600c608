/*
 * Defines how meetings are read: a summary for lists, the full meeting with its lines, and a
 * suggested category. The first two spread `meetingFacts`, so they agree on the basic fields. The
 * filter type is derived from a list of names that also exists at run time.
 */
import { readCategory } from './categories.ts'
import { count, flag, list, orNull, record, text } from './readers.ts'
import { normalizeVisibility } from './visibility.ts'

const meetingFacts = {
  id: text,
  title: text,
  date: text,
  durationSeconds: count,
  ownerUserId: text,
  ownerName: text,
  /** Null for a level that this version doesn't know. */
  visibility: normalizeVisibility,
  teamId: orNull(text),
  category: orNull(text),
}

export const readMeetingSummary = record({
  ...meetingFacts,
  /** End-to-end protected: only its owner can open it. */
  protected: flag,
  access: text,
  summaryPreview: text,
})
export type CompanyMeetingSummary = ReturnType<typeof readMeetingSummary>

/**
 * Unlike the summary, this has no `protected` or `access`, so code that needs them has to keep the
 * summary.
 */
export const readMeeting = record({
  ...meetingFacts,
  accounts: list(record({ id: text, name_ja: text, name_en: text })),
  contacts: list(record({ id: text, name_ja: text, name_en: text, title_ja: text, title_en: text })),
  summary: text,
  lines: list(record({ line: count, speaker: text, text, start: count })),
})
export type CompanyMeeting = ReturnType<typeof readMeeting>
export type CompanyMeetingLine = CompanyMeeting['lines'][number]

/**
 * `alreadyTagged` keeps a boolean as it is and reads other values as text, so a test for truth
 * alone doesn't tell true from a text.
 */
export const readSuggestion = record({
  suggestion: orNull(readCategory),
  method: text,
  alreadyTagged: orNull(value => (typeof value === 'boolean' ? value : text(value))),
})
export type CategorySuggestion = ReturnType<typeof readSuggestion>

export const meetingFilterFields = ['person', 'team', 'account', 'visibility', 'since', 'until', 'q'] as const
/**
 * A name added to `meetingFilterFields` becomes a key here; `limit` stands apart because it is a
 * number.
 */
export type CompanyMeetingFilter = Partial<Record<(typeof meetingFilterFields)[number], string | null>> & {
  limit?: number
}

export const MAX_LISTED_MEETINGS = 500

/** One of the user's own latest meetings, for the admin home. */
export interface RecentMeetingGist {
  id: string
  title: string
  date: string
  durationSeconds: number
  participants: string[]
  gist: string | null
  followUps: string[]
}
