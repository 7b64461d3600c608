/*
 * Condenses library entries into short gists: each summary is read from disk, given its speakers'
 * names, localised and reduced to a gist and follow-ups. The first ten entries are taken as they
 * come, so `listMeetings` has to put the latest first. `Promise.all` keeps that order although the
 * files are read side by side.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RecentMeetingGist } from '../../common/company/meetings.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { withNamedOwners } from '../../common/summary/summary-owners.ts'
import { localizeSummaryJa } from '../../common/summary/summary-text.ts'
import { readMetadata } from '../library/meeting-folder.ts'
import { currentLanguage } from '../texts/main-text.ts'
import { summaryFollowUps, summaryGist } from './summary-gist.ts'

const RECENT_MEETINGS = 10

/** The latest meetings of the local library; what can't be read is left out. */
export async function recentMeetings(
  listMeetings: () => Promise<MeetingIndexEntry[]>,
): Promise<RecentMeetingGist[]> {
  // An unreadable library gives an empty list, not a rejection.
  const entries = await listMeetings().catch(() => [])
  return Promise.all(
    entries.slice(0, RECENT_MEETINGS).map(async entry => {
      // A meeting without a readable summary stays in the result with its title and date.
      const written = await readFile(join(entry.folder_path, 'summary.md'), 'utf8').catch(() => null)
      const named = withNamedOwners(written, (await readMetadata(entry.folder_path))?.speakers)
      const summary = named && localizeSummaryJa(named, currentLanguage())
      return {
        id: entry.id,
        title: entry.title,
        date: entry.date,
        durationSeconds: entry.duration_seconds,
        participants: entry.participants ?? [],
        gist: summaryGist(summary),
        followUps: summaryFollowUps(summary),
      }
    }),
  )
}
