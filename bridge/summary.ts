import { request } from './contract.ts'

/** Each takes a meeting's id. */
export const summary = {
  /** Writes the summary, and a title unless the user gave one; returns the summary. */
  generate: request<[meetingId: string], string>(),
  /** Writes the summary again and leaves the title; returns the summary. */
  regenerate: request<[meetingId: string], string>(),
  /** Returns the new title, or null when none was made or the title is the user's own. */
  title: request<[meetingId: string], string | null>(),
}
