/*
 * Turns utterances into the numbered lines that the model reads and cites, and shortens the joined
 * text when it grows too long. A number is the utterance's position counted from 1, so callers
 * have to pass the full list for citations to fit.
 */
import { formatElapsed } from '../../common/clock.ts'
import type { MeetingSpeaker } from '../../common/meeting.ts'
import type { ContextLine } from '../../common/meeting-chat.ts'
import { isOwnLabel, speakerLabels } from '../../common/speakers/speaker-labels.ts'

export const MAX_TRANSCRIPT_CHARS = 700_000

/** In a meeting in one room nobody may have said yet which voice is the user's. */
export function whoTheUserIs(speakers: readonly MeetingSpeaker[]): string {
  const user = speakers.find(({ label }) => isOwnLabel(label))
  return user
    ? `"${user.label}" is the Tavrine user, who records the meeting`
    : 'none of the speakers is known to be the Tavrine user, who records the meeting'
}

/** "[12] [04:31] Anna: …", one entry for each line. */
export function numberedLines(lines: readonly ContextLine[], speakers: readonly MeetingSpeaker[]): string[] {
  const labelOf = speakerLabels(speakers)
  return lines.map(
    ({ speaker_id, start, text }, i) =>
      `[${i + 1}] [${formatElapsed(start)}] ${labelOf(speaker_id)}: ${text}`,
  )
}

export function numberedTranscript(
  lines: readonly ContextLine[],
  speakers: readonly MeetingSpeaker[],
): string {
  return numberedLines(lines, speakers).join('\n')
}

export function truncateTranscriptMiddle(text: string): string {
  if (text.length <= MAX_TRANSCRIPT_CHARS) return text
  // Each end gets 350,000 characters and is then trimmed to a line break, so that no half line
  // with a broken number remains. An end without a line break is kept whole.
  const head = text.slice(0, MAX_TRANSCRIPT_CHARS / 2)
  const tail = text.slice(-MAX_TRANSCRIPT_CHARS / 2)
  return [
    head.includes('\n') ? head.slice(0, head.lastIndexOf('\n')) : head,
    '[... transcript truncated: middle section omitted for length ...]',
    tail.slice(tail.indexOf('\n') + 1),
  ].join('\n')
}

/** "45s", "2m" or "2m 5s". */
export function formatAgo(seconds: number): string {
  // Rounding comes first, so 59.6 seconds reads "1m" and not "60s". A negative age, from a line
  // that starts after the given duration, becomes "0s".
  const whole = Math.max(0, Math.round(seconds))
  if (whole < 60) return `${whole}s`
  return `${Math.floor(whole / 60)}m${whole % 60 ? ` ${whole % 60}s` : ''}`
}
