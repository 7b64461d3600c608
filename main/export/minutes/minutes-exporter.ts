/*
 * Loads meetings, has the backend turn them into documents and saves the result where the user
 * chooses. A single export goes straight from request to save dialog, while a bulk export selects
 * meetings, runs them through the pool and packs files and report into an archive. Both end in the
 * same save step, which remembers the path so that it can be shown in its folder later.
 * Cancellation is returned as a value, and other failures are thrown with a code.
 */
import { join } from 'node:path'
import type { Saved } from '../../../bridge/minutes.ts'
import type { MeetingData, MeetingIndexEntry } from '../../../common/meeting.ts'
import {
  type BulkExportRequest,
  type BulkProgress,
  type BulkScope,
  isExportableLine,
  isMinutesOptions,
  MINUTES_BULK_MAX,
  MINUTES_BULK_SCOPES,
  type MinutesErrorCode,
  type MinutesOptions,
} from '../../../common/minutes.ts'
import type { Dialogs } from '../../../platform/dialogs.ts'
import type { BackendApi } from '../../accounts/backend-api.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { replaceFile } from '../../basics/atomic-file.ts'
import { CodedError } from '../../basics/requests.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import { mainText } from '../../texts/main-text.ts'
import { archiveFileName, buildMinutesArchive, type ReportRow } from './archive.ts'
import { runExportPool } from './export-pool.ts'
import { type MinutesFile, minutesPayload, requestMinutes } from './request.ts'

const FILTER_NAMES = { pdf: 'PDF', docx: 'Word', xlsx: 'Excel', md: 'Markdown', zip: 'ZIP' }
const CANCELED = { canceled: true } as const

export interface MinutesDeps {
  backend: Pick<BackendApi, 'request'>
  recordings: Pick<RecordingService, 'getMeetingData' | 'getMeetingsList'>
  dialogs: Pick<Dialogs, 'chooseSavePath'>
  documents: string
  account: () => AccountScope
  ownerDisplayName: () => Promise<string | null>
  reveal: (path: string) => void
}

const minutesFailure = (code: MinutesErrorCode) => new CodedError(code)

/** Saves the minutes that the backend makes, of one meeting or of many in an archive. */
export class MinutesExporter {
  readonly #deps: MinutesDeps
  /**
   * Lives as long as this instance and limits `showInFolder` to files that were saved through it.
   */
  readonly #exportedPaths = new Set<string>()

  constructor(deps: MinutesDeps) {
    this.#deps = deps
  }

  async exportMinutes(meetingId: string, options: MinutesOptions): Promise<Saved> {
    // Taken before the first await, so the export stays tied to the account scope it began with.
    const { signal } = this.#deps.account()
    // Options are checked at run time despite their type. Invalid ones skip the load, and they end
    // in the same `failed` as a meeting that cannot be read.
    const data = isMinutesOptions(options) && (await this.#load(meetingId))
    if (!data) throw minutesFailure('failed')
    if (data.utterances.length === 0) throw minutesFailure('no_transcript')
    const request = minutesPayload(data, options, await this.#ownerName())
    const result = await requestMinutes(this.#deps.backend, request, { signal, isBulk: false })
    // Comes before the look at the result, so that an abort which shows up as a failed request is
    // still reported as canceled.
    if (signal.aborted) return CANCELED
    if (!result.ok) throw minutesFailure(result.code)
    return this.#save(result, options.format)
  }

  /**
   * Loads the meetings just as the export does, so the count leaves out those without exportable
   * lines and stops at `MINUTES_BULK_MAX`.
   */
  async bulkCount(scope: BulkScope): Promise<{ count: number }> {
    const { toExport } = await this.#selectBulkMeetings(scope, this.#deps.account().signal)
    return { count: toExport.length }
  }

  async exportMinutesBulk(
    options: BulkExportRequest,
    cancel: AbortSignal,
    onProgress: (progress: BulkProgress) => void,
  ): Promise<Saved<{ exported: number; skipped: number }>> {
    if (!isMinutesOptions(options)) throw minutesFailure('failed')
    const signal = AbortSignal.any([cancel, this.#deps.account().signal])
    const { toExport, noTranscript } = await this.#selectBulkMeetings(options.scope, signal)
    // Has to precede the check for an empty selection: an abort can leave the list empty, which
    // would otherwise be reported as a missing transcript.
    if (signal.aborted) return CANCELED
    if (toExport.length === 0) throw minutesFailure('no_transcript')

    // Asked once, so every document of the run carries the same name.
    const ownerName = await this.#ownerName()
    const outcome = await runExportPool({
      items: toExport,
      // This `signal` is the pool's own and hides the outer one. It also aborts when another
      // request finds the sign-in missing.
      attempt: ({ data }, signal) =>
        requestMinutes(this.#deps.backend, minutesPayload(data, options, ownerName), {
          signal,
          isBulk: true,
        }),
      signal,
      onProgress,
    })
    if (outcome.status === 'canceled') return CANCELED
    if (outcome.status === 'fatal') throw minutesFailure(outcome.code)
    const { files, failed } = outcome
    // With no file at all there is no archive; the first failure, in the order of the meetings,
    // gives the error.
    if (files.length === 0) throw minutesFailure(failed[0]?.code ?? 'failed')

    // Joins both kinds of skipped meetings, newest first, with unreadable dates counted as 0. The
    // report has texts for three reasons, so codes other than `too_large` become `failed`.
    const report = [
      ...noTranscript.map((meeting): ReportRow => ({ ...meeting, reason: 'no_transcript' })),
      ...failed.map(
        ({ item, code }): ReportRow => ({ ...item.meeting, reason: code === 'too_large' ? code : 'failed' }),
      ),
    ].sort((a, b) => (Date.parse(b.date) || 0) - (Date.parse(a.date) || 0))
    const bytes = await buildMinutesArchive(files, report, options)
    // The last check before the dialog opens, as a cancel may have come while the archive was
    // being built.
    if (signal.aborted) return CANCELED
    const saved = await this.#save(
      { name: archiveFileName(options.lang, new Date(), files.length), bytes },
      'zip',
    )
    // Of 10 meetings looked at, 2 without a transcript and 1 failed give 7 exported and 3 skipped.
    // A closed dialog has no `path` and passes through unchanged.
    return 'path' in saved ? { ...saved, exported: files.length, skipped: report.length } : saved
  }

  showInFolder(path: string): void {
    if (!this.#exportedPaths.has(path)) throw minutesFailure('failed')
    this.#deps.reveal(path)
  }

  async #selectBulkMeetings(scope: BulkScope, signal: AbortSignal) {
    if (!MINUTES_BULK_SCOPES.includes(scope)) throw minutesFailure('failed')
    const newestFirst = await this.#deps.recordings.getMeetingsList()
    const toExport: Array<{ meeting: MeetingIndexEntry; data: MeetingData }> = []
    const noTranscript: MeetingIndexEntry[] = []
    // A numeric scope is cut before transcripts are looked at, so a meeting without one uses up a
    // place and no older meeting takes it.
    for (const meeting of scope === 'all' ? newestFirst : newestFirst.slice(0, scope)) {
      // The maximum counts exportable meetings alone. Those after the stop are in neither list, so
      // the report does not mention them.
      if (signal.aborted || toExport.length === MINUTES_BULK_MAX) break
      const data = await this.#load(meeting.id)
      // A meeting that could not be loaded is null here and is listed as having no transcript.
      if (data?.utterances.length) toExport.push({ meeting, data })
      else noTranscript.push(meeting)
    }
    return { toExport, noTranscript }
  }

  /** Only the exportable lines, and without their words: an archive holds hundreds of meetings in memory. */
  async #load(meetingId: string): Promise<MeetingData | null> {
    const data = await this.#deps.recordings.getMeetingData(meetingId).catch(() => null)
    return (
      data && {
        ...data,
        utterances: data.utterances.filter(isExportableLine).map(({ words: _, ...line }) => line),
      }
    )
  }

  /**
   * The name is optional: if it cannot be fetched, the export goes on with null.
   */
  #ownerName(): Promise<string | null> {
    return this.#deps.ownerDisplayName().catch(() => null)
  }

  async #save({ name, bytes }: MinutesFile, type: keyof typeof FILTER_NAMES): Promise<Saved> {
    const { dialogs, documents } = this.#deps
    const filter = { name: FILTER_NAMES[type], extensions: [type] }
    const path = await dialogs.chooseSavePath(mainText('dialog.saveMinutes'), join(documents, name), filter)
    if (!path) return CANCELED
    // The thrown error carries just `save_failed`; the underlying code goes to the log.
    await replaceFile(path, bytes).catch(error => {
      console.warn(type === 'zip' ? '[Minutes] bulk save failed:' : '[Minutes] save failed:', error.code)
      throw minutesFailure('save_failed')
    })
    // Added after the write has succeeded, so a failed save cannot be revealed.
    this.#exportedPaths.add(path)
    return { path }
  }
}
