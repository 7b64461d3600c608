/*
 * Turns the live state of a meeting into what is saved of it. linesToKeep settles the transcript,
 * speakersToKeep drops the speakers without a line in it, and finishedMetadata builds the record
 * from both. The functions change none of their inputs.
 */
import type { MeetingMetadata, MeetingSpeaker, Utterance } from '../../common/meeting.ts'
import { UNTITLED } from '../../common/meeting-title.ts'
import type { useMeetingStore } from '../store/meeting-store.ts'

/**
 * Every final line, and what was still being said when the live text ended. So many seconds after the last one have no
 * text.
 */
export function linesToKeep(utterances: readonly Utterance[], gapAfter = 0): Utterance[] {
  const spoken = utterances.filter(line => line.text.trim())
  const final = spoken.filter(line => line.is_final)
  // An unfinished line is dropped if a final one has its id, or its start and text under another
  // id.
  const ids = new Set(final.map(line => line.id))
  const said = new Set(final.map(saidWhen))
  const unfinished = spoken
    .filter(line => !line.is_final && !ids.has(line.id) && !said.has(saidWhen(line)))
    .map(line => ({ ...line, is_final: true }))
  // The sort is stable, so at the same start final lines stay ahead of unfinished ones.
  const lines = [...final, ...unfinished].toSorted((a, b) => a.start - b.start)
  // Only the last line carries the gap; with 0 or no lines nothing is added.
  return gapAfter ? lines.map((line, i) => (i === lines.length - 1 ? { ...line, gapAfter } : line)) : lines
}

/** Whoever said something; everybody in a meeting without words. */
export function speakersToKeep(
  speakers: readonly MeetingSpeaker[],
  lines: readonly Utterance[],
): MeetingSpeaker[] {
  const heard = new Set(lines.map(line => line.speaker_id))
  return speakers.filter(speaker => heard.size === 0 || heard.has(speaker.id))
}

type Finished = Pick<
  ReturnType<typeof useMeetingStore.getState>,
  'elapsedSeconds' | 'languagesDetected' | 'expectedSpeakers' | 'inPerson' | 'liveHeadline'
> & {
  meetingId: string
  startTime: Date
  lines: readonly Utterance[]
  speakers: MeetingSpeaker[]
  /** Null without a screen video. */
  videoSeconds: number | null
}

/**
 * Expects lines sorted by time, as the title may come from the first. A video of 0 seconds is
 * still written down; only null leaves the field out.
 */
export function finishedMetadata(meeting: Finished): MeetingMetadata {
  const { languagesDetected, videoSeconds } = meeting
  return {
    meeting_id: meeting.meetingId,
    title: meeting.liveHeadline?.trim() || firstWords(meeting.lines) || UNTITLED,
    title_source: 'auto',
    date: meeting.startTime.toISOString(),
    duration_seconds: meeting.elapsedSeconds,
    languages_detected: languagesDetected.size ? [...languagesDetected] : ['en'],
    speakers: meeting.speakers,
    expected_speakers: meeting.expectedSpeakers,
    in_person: meeting.inPerson,
    ...(videoSeconds === null ? {} : { video_duration_seconds: videoSeconds }),
  }
}

/**
 * Undefined without lines, which lets the title fall through to UNTITLED.
 */
function firstWords(lines: readonly Utterance[]): string | undefined {
  return lines[0]?.text.split(' ').slice(0, 6).join(' ')
}

/**
 * The start is part of the key, so the same words said twice remain two lines.
 */
function saidWhen({ start, text }: Utterance): string {
  return `${start} ${text}`
}
