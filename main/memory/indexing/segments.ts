/*
 * Turns a raw transcript into clean lines, a hash of them, and the passages that are searched.
 * finalUtterances comes first; its lines feed both transcriptContentHash and segmentTranscript.
 * The format that segmentLine writes is the one spokenText takes apart, so the two have to change
 * together.
 */
import { hash } from 'node:crypto'
import { formatElapsed } from '../../../common/clock.ts'
import type { MeetingData } from '../../../common/meeting.ts'
import { cjkRatio } from '../../../common/memory/token-budget.ts'
import { defaultSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'

/** A final line of a transcript, as the memory reads it. */
export interface IndexUtterance {
  id: string
  speakerId: number
  label: string
  text: string
  start: number
  end: number
}

export interface TranscriptSegment {
  seq: number
  startUtteranceId: string
  endUtteranceId: string
  startSec: number
  endSec: number
  speakerIds: number[]
  speakerLabels: string[]
  text: string
}

const LONGEST_PIECE = 2_400
/** What a line's time and label are taken to add. */
const LINE_PREFIX = 12

export function speakerLabelOf({ id, label }: { id: number; label?: string }): string {
  return label || defaultSpeakerLabel(id)
}

export function finalUtterances({ metadata, utterances }: MeetingData): IndexUtterance[] {
  const labels = new Map(metadata.speakers.map(({ id, label }) => [id, label]))
  // `position` counts dropped lines too: if the second of three lines is empty, the third is still
  // u2.
  return utterances.flatMap((line, position) => {
    const text = line.text?.trim()
    // A line without `is_final` is kept; only an explicit false drops it.
    if (line.is_final === false || !text) return []
    // A missing or unreadable start becomes 0, and a missing end falls back to the start.
    const start = Number(line.start) || 0
    return {
      id: lineIdOf(line, position),
      speakerId: line.speaker_id,
      label: speakerLabelOf({ id: line.speaker_id, label: labels.get(line.speaker_id) }),
      text,
      start,
      end: Number(line.end) || start,
    }
  })
}

/** Files keep no ids. */
export const lineIdOf = ({ id }: { id?: string }, position: number) => id || `u${position}`

/** Other devices compute the same hash for the extraction lease. */
export function transcriptContentHash(utterances: readonly IndexUtterance[]): string {
  // The separators keep neighbouring fields from running together. Times are not hashed, so a
  // shift in time alone is no change; altering this format would make stored hashes stop matching.
  return hash('sha256', utterances.map(({ id, label, text }) => `${id}\0${label}\0${text}\u0001`).join(''))
}

export function segmentLine({ start, label, text }: IndexUtterance): string {
  return `[${formatElapsed(start)}] ${label}: ${text}`
}

/** The words of a segment without times and labels: a speaker's name is no mention of them. */
export function spokenText(segmentText: string): string {
  return segmentText.replace(/^\[[^\n]*?\] [^\n]*?: /gm, '')
}

/** Cuts a transcript into passages; neighbours share one line, so that no exchange is cut apart. */
export function segmentTranscript(utterances: readonly IndexUtterance[]): TranscriptSegment[] {
  const limit = cjkRatio(utterances.map(({ text }) => text).join(' ')) > 0.3 ? 600 : 1_200
  const pieces = utterances.flatMap(piecesOf)
  const segments: TranscriptSegment[] = []
  for (let first = 0; first < pieces.length; ) {
    let next = first
    let total = 0
    // The first piece is taken whatever its size, so a piece of 2,400 forms a segment alone and
    // the loop still advances.
    do total += pieces[next++]!.text.length + LINE_PREFIX
    while (next < pieces.length && total + pieces[next]!.text.length <= limit)
    segments.push(segmentOf(pieces.slice(first, next), segments.length))
    // Stepping back after a single piece would start at the same place for ever. At the end there
    // is no step back either, or the last line would return as a segment of its own.
    first = next < pieces.length && next - first >= 2 ? next - 1 : next
  }
  return segments
}

export const firstPiece = (text: string) => text.slice(0, LONGEST_PIECE)

function piecesOf(utterance: IndexUtterance): IndexUtterance[] {
  return Array.from({ length: Math.ceil(utterance.text.length / LONGEST_PIECE) }, (_, i) => ({
    ...utterance,
    text: utterance.text.slice(i * LONGEST_PIECE, (i + 1) * LONGEST_PIECE),
  }))
}

function segmentOf(pieces: IndexUtterance[], seq: number): TranscriptSegment {
  // Keyed by speaker, so someone who speaks twice is listed once, and ids and labels stay in the
  // same order.
  const labels = new Map(pieces.map(({ speakerId, label }) => [speakerId, label]))
  return {
    seq,
    startUtteranceId: pieces[0]!.id,
    endUtteranceId: pieces.at(-1)!.id,
    startSec: pieces[0]!.start,
    endSec: pieces.at(-1)!.end,
    speakerIds: [...labels.keys()],
    speakerLabels: [...labels.values()],
    text: pieces.map(segmentLine).join('\n'),
  }
}
