/*
 * Turns two or more saved meetings into a new one. The meetings are loaded and sorted by date,
 * then their recordings run through one shared encoder, which also yields how long each lasts on
 * the merged time line. Those lengths go on to the transcript builder, so that text and sound are
 * shifted by the same amounts. The new meeting is stored in a single call near the end; a failure
 * before it leaves nothing saved.
 */
import type { MeetingData, MeetingMetadata } from '../../common/meeting.ts'
import { SAMPLE_RATE } from '../../common/sound/pcm.ts'
import { accountGuard } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { dataOf, resultOf } from '../bridge/result.ts'
import { decodeInPieces } from '../capture/sound-files/decode-in-pieces.ts'
import { StreamingMp3Encoder } from '../capture/sound-files/mp3.ts'
import { loadMeetingData, meetingAudioUrl } from '../review/meeting-audio.ts'
import { writeSummary } from '../review/summary-writing.ts'
import { buildMergedTranscript, earliestFirst, type MergePart } from './merged-transcript.ts'

/**
 * Less decoded sound than this counts as none, and the meeting is then filled up with silence.
 */
const MIN_SECONDS = 0.1

export interface MergeProgress {
  /**
   * Counts finished meetings, not seconds of sound.
   */
  done: number
  total: number
}

export interface MergedMeeting {
  id: string
  /** The titles of those whose recording exists, but couldn't be read to its end. */
  silent: string[]
}

/** Saves the meetings, joined end to end, as a new one. They themselves are only read. */
export async function mergeMeetings(
  ids: readonly string[],
  onProgress: (progress: MergeProgress) => void,
): Promise<MergedMeeting> {
  if (ids.length < 2) throw new Error('select at least two meetings')
  // Taken before the first wait, so that it can be compared after the long decoding.
  const isSameAccount = accountGuard()
  const meetings: MeetingData[] = []
  for (const id of ids) {
    const data = await loadMeetingData(id)
    if (!data) throw new Error(`meeting ${id} could not be loaded`)
    meetings.push(data)
  }
  // The encoder takes the sound in this order. buildMergedTranscript sorts with the same
  // comparison, so the lines and the sound can't end up in different orders.
  meetings.sort((a, b) => earliestFirst(a.metadata, b.metadata))
  const { parts, silent, mp3 } = await joinRecordings(meetings, onProgress)

  // The profile merely helps to recognise the user among the speakers. If it can't be read, the
  // merge goes on without it.
  const vault = await resultOf(bridge()?.vault.get())
  const own = vault.success ? vault.data.profile : undefined
  // The lines are split off because they are handed to storage beside the metadata, not inside it.
  const { utterances, ...merged } = buildMergedTranscript(parts, () => crypto.randomUUID(), own)
  const meetingId = await dataOf(bridge()?.files.generateMeetingId())
  const metadata: MeetingMetadata = {
    ...merged,
    meeting_id: meetingId,
    title_source: 'auto',
    expected_speakers: merged.speakers.length,
    in_person: parts.some(({ meta }) => meta.in_person === true),
    source: 'desktop',
    rediarized: true,
  }
  // Decoding can take long enough for the user to switch accounts. Checked right before the write,
  // so that one account's meetings aren't stored under another.
  if (!isSameAccount()) throw new Error('the account changed')
  // With no encoded bytes the meeting is saved without a recording.
  await dataOf(bridge()?.files.createMergedMeeting(meetingId, metadata, utterances, mp3.length ? mp3 : null))
  // Not awaited: the merged meeting can be opened while its summary is still being written.
  void writeSummary(meetingId)
  return { id: meetingId, silent }
}

async function joinRecordings(meetings: MeetingData[], onProgress: (progress: MergeProgress) => void) {
  const encoder = new StreamingMp3Encoder()
  try {
    const parts: MergePart[] = []
    const silent: string[] = []
    for (const meeting of meetings) {
      // Reported before each meeting and once after the last, so three meetings give 0, 1, 2 and 3
      // of 3.
      onProgress({ done: parts.length, total: meetings.length })
      const { audioSeconds, isComplete } = await append(encoder, meeting)
      const { audio_path, metadata } = meeting
      // A meeting that never had a recording is filled with silence too, but isn't reported:
      // nothing was lost.
      if (!isComplete && (audio_path || metadata.audio_url)) silent.push(metadata.title)
      parts.push({ meta: meeting.metadata, utterances: meeting.utterances, audioSeconds })
    }
    onProgress({ done: parts.length, total: meetings.length })
    // The await has to stay inside the try, or the encoder would be closed before it has finished.
    return { parts, silent, mp3: await encoder.finish() }
  } finally {
    encoder.close()
  }
}

/** Silence stands in for what can't be heard, so that the lines keep their place. */
async function append(encoder: StreamingMp3Encoder, meeting: MeetingData) {
  const address = await meetingAudioUrl(meeting.metadata.meeting_id, meeting)
  let seconds = 0
  try {
    // Without an address the loop has no rounds, and the whole length becomes silence.
    for await (const samples of address ? decodeInPieces(address) : []) {
      await encoder.feed(samples)
      seconds += samples.length / SAMPLE_RATE
    }
    if (seconds >= MIN_SECONDS) return { audioSeconds: seconds, isComplete: true }
  } catch (error) {
    // a failed encoder fails again below
    console.warn('[AudioDecode] decode failed:', error)
  }
  // If 200 of 600 seconds were decoded, 400 seconds of silence follow. If more was decoded than
  // the metadata states, nothing is added and the decoded length counts.
  const missing = Math.max(0, (meeting.metadata.duration_seconds || 0) - seconds)
  await encoder.feedSilence(missing)
  return { audioSeconds: seconds + missing, isComplete: false }
}
