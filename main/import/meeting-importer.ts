/*
 * Turns a transcribed file into a saved meeting, then has it summarized and learned from. The
 * audio and the file are checked before anything is written, and the account is checked again
 * right before the save. The steps after the save catch their own errors, because the meeting
 * exists by then and an error would make the page believe it doesn't.
 */
import { stat } from 'node:fs/promises'
import type { ImportInput, ImportProgress } from '../../bridge/import.ts'
import type { MeetingMetadata } from '../../common/meeting.ts'
import { SAMPLE_RATE } from '../../common/sound/pcm.ts'
import { distinctValues } from '../../common/values.ts'
import type { SummaryGenerator } from '../ai/summary-generator.ts'
import { type AccountScope, throwIfAccountChanged } from '../basics/account-scope.ts'
import { inBackground } from '../basics/in-background.ts'
import { getMeetingFolderName } from '../library/meeting-folder.ts'
import { generateMeetingId } from '../library/meeting-id.ts'
import type { RecordingService } from '../library/recording-service.ts'
import { encodeMp3 } from '../speakers/batch/encode-mp3.ts'
import { mainText } from '../texts/main-text.ts'
import type { Track } from '../usage/track.ts'
import { importTitleFromPath } from './import-files.ts'

/**
 * At 64 kilobits a second, an hour of audio takes about 29 MB.
 */
const IMPORT_KBPS = 64

export interface ImporterDeps {
  recordings: Pick<RecordingService, 'saveMeeting' | 'updateSummary'>
  summaries: Pick<SummaryGenerator, 'generateSummary'>
  extractFromMeeting: (meetingId: string, scope: AccountScope) => Promise<unknown>
  track: Track
}

/** Saves a transcribed file as a meeting, and returns its id. Once it is saved, nothing fails the import. */
export async function saveImportedMeeting(
  { recordings, summaries, extractFromMeeting, track }: ImporterDeps,
  input: ImportInput,
  scope: AccountScope,
  onProgress: (progress: ImportProgress) => void,
): Promise<string> {
  const { filePath, utterances, speakers, expectedSpeakers = 0 } = input
  // copied, because floats must be aligned
  const samples = input.samples && new Float32Array(new Uint8Array(input.samples).buffer)
  // Samples that were sent but are empty are refused. Samples that weren't sent at all pass, and
  // the given duration counts instead.
  if (samples?.length === 0) throw new Error(mainText('importTranscribe.noAudio'))
  const seconds = samples ? samples.length / SAMPLE_RATE : (input.durationSec ?? 0)
  // Written as a negation so that NaN is refused along with zero and negative lengths.
  if (!(seconds > 0)) throw new Error(mainText('importTranscribe.noAudio'))
  // Fails for a file that has gone since it was picked; a folder is refused on the next line.
  const file = await stat(filePath)
  if (!file.isFile()) throw new Error(mainText('importDialog.unreadable'))
  onProgress({ stage: 'saving', percent: 70 })

  const meetingId = generateMeetingId()
  // The meeting is dated by the file's last change, or by now if the file has no usable time. An
  // expected speaker count is rounded down, 2.7 to 2, and left out when below 1.
  const metadata: MeetingMetadata = {
    meeting_id: meetingId,
    title: importTitleFromPath(filePath, mainText('importTranscribe.untitled')),
    title_source: 'auto',
    date: (file.mtimeMs > 0 ? file.mtime : new Date()).toISOString(),
    duration_seconds: Math.round(seconds),
    languages_detected: distinctValues(utterances.map(line => line.language)),
    speakers,
    source: 'desktop',
    origin: 'uploaded',
    in_person: true,
    rediarized: true,
    ...(expectedSpeakers >= 1 ? { expected_speakers: Math.floor(expectedSpeakers) } : {}),
  }
  // With samples, the meeting gets an MP3 made from them; without, the picked file itself is
  // handed over. A change of account stops the encoding.
  const audio = samples
    ? { audioBytes: await encodeMp3(samples, SAMPLE_RATE, IMPORT_KBPS, scope.signal) }
    : { audioFile: filePath }
  const folderName = `${getMeetingFolderName(metadata.date)}_UPLOADED-${meetingId.slice(0, 8)}`
  // Encoding may take long enough for the user to change. Checked after it, so that the meeting
  // doesn't land in another account's library.
  throwIfAccountChanged(scope)
  await recordings.saveMeeting(meetingId, metadata, utterances, { ...audio, folderName })
  // Counted only now, so an import that failed before or during the save doesn't appear as a
  // completed recording.
  trackImported(track, metadata, utterances.length)

  onProgress({ stage: 'summarizing', percent: 86 })
  // Puts a short explanation where the summary would be, so the meeting doesn't just look empty.
  const explain = (key: 'noSpeech' | 'summaryFailed') =>
    recordings.updateSummary(meetingId, mainText(`importDialog.${key}`))
  const summary = utterances.length
    ? summaries.generateSummary(meetingId, metadata, utterances).catch(() => explain('summaryFailed'))
    : explain('noSpeech')
  // Catches the case where even the explanation can't be written. The import still completes, with
  // a warning in the log.
  await summary.catch(error => console.warn('[Import] no summary was written:', error))
  // Not waited for: the import reports completion while the extraction may still be running. It
  // keeps the scope the import began with, not that of whoever is active later.
  inBackground('import', 'extraction failed', () => extractFromMeeting(meetingId, scope))
  onProgress({ stage: 'complete', percent: 100 })
  return meetingId
}

function trackImported(track: Track, metadata: MeetingMetadata, utterance_count: number): void {
  const { duration_seconds, speakers, languages_detected } = metadata
  const common = { source: 'upload', utterance_count }
  track('Recording Completed', {
    properties: { ...common, duration_seconds, speaker_count: speakers.length },
  })
  // Only the first language found is reported, or "ja" when there are no lines.
  track('Transcription Completed', { properties: { ...common, language: languages_detected[0] ?? 'ja' } })
  track('First Recording Completed', { once: 'account' })
}
