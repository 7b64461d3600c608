import type { MeetingSpeaker, StoredLine } from '../meeting.ts'

/** "01:02:05", the place of a line in the recording. */
export function formatTimestamp(seconds: number): string {
  const whole = Math.floor(soundTime(seconds))
  const fields = [whole / 3600, (whole % 3600) / 60, whole % 60]
  return fields.map(field => String(Math.floor(field)).padStart(2, '0')).join(':')
}

/** "01:02:05,500" */
function formatSrtTimestamp(seconds: number): string {
  const milliseconds = Math.floor((soundTime(seconds) % 1) * 1000)
  return `${formatTimestamp(seconds)},${String(milliseconds).padStart(3, '0')}`
}

/** A line of text for every spoken line: "[00:01:05] Anna: Good morning." */
export function generatePlainTextTranscript(
  lines: readonly StoredLine[],
  speakers: readonly MeetingSpeaker[],
): string {
  return spoken(lines, speakers)
    .flatMap(({ start, text, gapBefore, gapAfter }) => [
      ...gap(gapBefore),
      `[${formatTimestamp(start)}] ${text}`,
      ...gap(gapAfter),
    ])
    .join('\n')
}

function gap(seconds: number | undefined): string[] {
  return seconds ? [`(${Math.round(seconds)} seconds without text: live text was interrupted)`] : []
}

/** Subtitles as players read them. */
export function generateSrt(lines: readonly StoredLine[], speakers: readonly MeetingSpeaker[]): string {
  return spoken(lines, speakers)
    .map(
      ({ start, end, text }, i) =>
        `${i + 1}\n${formatSrtTimestamp(start)} --> ${formatSrtTimestamp(end)}\n${text}\n`,
    )
    .join('\n')
}

function spoken(lines: readonly StoredLine[], speakers: readonly MeetingSpeaker[]) {
  const labels = new Map(speakers.map(({ id, label }) => [id, label]))
  return lines
    .filter(line => line.is_final !== false)
    .map(({ speaker_id, start, end, text, gapBefore, gapAfter }) => ({
      start,
      end,
      gapBefore,
      gapAfter,
      text: oneLine(`${labels.get(speaker_id) || `Speaker ${speaker_id}`}: ${text ?? ''}`),
    }))
}

/** A line break that the user typed would end the subtitle, or look like a line of its own. */
function oneLine(text: string): string {
  return text.replace(/(?<!\s)\s*[\r\n]\s*/g, ' ')
}

function soundTime(seconds: number): number {
  return Number.isFinite(seconds) ? Math.max(0, seconds) : 0
}
