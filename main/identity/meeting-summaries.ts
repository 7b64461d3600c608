/*
 * Turns stored meetings into short records with title, date, speakers and the text of the summary
 * file in the meeting's folder, and writes a transcript as labelled lines of plain text. A summary
 * that is missing, empty or still a placeholder becomes null, so readers need to test only for
 * that.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { MeetingData } from '../../common/meeting.ts'
import { speakerLabels, withUserAsMe } from '../../common/speakers/speaker-labels.ts'
import { hasSummaryPlaceholder } from '../../common/summary/summary-placeholder.ts'
import type { RecordingService } from '../library/recording-service.ts'

export type MeetingSource = Pick<RecordingService, 'getMeetingsList' | 'getMeetingData'>

export interface VaultMeetingSummary {
  id: string
  title: string
  date: string
  summary: string | null
  speakers: string[]
}

const FILES_AT_ONCE = 32

/** The active account's meetings, newest first, without those that the user excluded from memory. */
export async function meetingSummaries(
  library: MeetingSource,
  excludedIds: readonly string[] = [],
): Promise<VaultMeetingSummary[]> {
  const entries = (await library.getMeetingsList()).filter(({ id }) => !excludedIds.includes(id))
  const summaries: VaultMeetingSummary[] = []
  // Batches limit how many files are read at the same time. `Promise.all` keeps the order, so the
  // result follows the library's list.
  for (let at = 0; at < entries.length; at += FILES_AT_ONCE) {
    const batch = entries
      .slice(at, at + FILES_AT_ONCE)
      .map(async ({ id, title, date, participants, folder_path }) => ({
        id,
        title,
        date,
        summary: await readSummary(folder_path),
        speakers: participants ?? [],
      }))
    summaries.push(...(await Promise.all(batch)))
  }
  return summaries
}

/**
 * Only an explicit `false` marks an utterance as not final; one without the field is kept. The
 * limit counts characters and cuts the end, perhaps in the middle of a line.
 */
export function transcriptText({ metadata, utterances }: MeetingData, limit = 60_000): string {
  const labelOf = speakerLabels(withUserAsMe(metadata.speakers ?? [], metadata))
  return utterances
    .filter(({ is_final, text }) => is_final !== false && text?.trim())
    .map(({ speaker_id, text }) => `${labelOf(speaker_id)}: ${text.trim()}`)
    .join('\n')
    .slice(0, limit)
}

export function newestFirst<T extends { date?: string }>(meetings: readonly T[]): T[] {
  // Compares the dates as text, which is right for ISO dates. A missing date counts as '' and goes
  // last.
  return meetings.toSorted((a, b) => (b.date ?? '').localeCompare(a.date ?? ''))
}

async function readSummary(folder: string): Promise<string | null> {
  // A failed read counts as no summary, or one missing file would reject the whole batch.
  const text = (await readFile(join(folder, 'summary.md'), 'utf8').catch(() => '')).trim()
  const isPlaceholder =
    /^#?\s*meeting\s+summary\s*_generating\s+summary/i.test(text) || hasSummaryPlaceholder(text)
  return text && !isPlaceholder ? text : null
}
