/*
 * Builds simple notes straight from the transcript, without a model. Lines are joined into
 * paragraphs, each long enough paragraph yields its longest sentence, and these become bullets in
 * sections by time window. Each bullet cites the first line of its paragraph.
 */
import { formatElapsed } from '../../common/clock.ts'
import type { NotesSection } from '../../common/meeting.ts'
import type { ContextLine } from '../../common/meeting-chat.ts'
import { clipAtWord, squeezeSpaces } from '../../common/meeting-notes/reply.ts'
import { groupTranscriptParagraphs } from '../../common/transcript/transcript-paragraphs.ts'
import { capitalised } from '../../common/values.ts'

const WINDOW_SEC = 600
const MIN_PARAGRAPH_CHARS = 60
const MAX_HIGHLIGHT_CHARS = 220

export type RangeLabel = (from: string, to: string) => string

/** Stands in for live notes that are switched off: the longest sentence of each paragraph, by ten minutes. */
export function buildFallbackSections(
  lines: readonly ContextLine[],
  durationSeconds: number,
  rangeLabel: RangeLabel,
): NotesSection[] {
  const sections = new Map<number, NotesSection>()
  // Counts from 1 over all lines. It advances before short paragraphs are skipped, or later
  // citations would point too early.
  let nextLine = 1
  for (const paragraph of groupTranscriptParagraphs(lines)) {
    const cite = nextLine
    nextLine += paragraph.length
    const text = squeezeSpaces(paragraph.map(line => line.text).join(' '))
    if (text.length < MIN_PARAGRAPH_CHARS) continue
    const { start, speaker_id } = paragraph[0]!
    const from = Math.floor(start / WINDOW_SEC) * WINDOW_SEC
    // With a start of 610 and a duration of 700, the section runs from 600 to 700 and not to 1200.
    // A duration that lags behind the line's start gives way to it.
    const to = Math.min(from + WINDOW_SEC, Math.max(durationSeconds, start))
    // ids follow from the place, so that a highlight stays the same row while the meeting grows
    const section: NotesSection = sections.get(from) ?? {
      id: `sec-${from}`,
      title: rangeLabel(formatElapsed(from), formatElapsed(to)),
      bullets: [],
    }
    sections.set(from, section)
    const highlight = capitalised(clipAtWord(longestSentence(text), MAX_HIGHLIGHT_CHARS))
    section.bullets.push({
      id: `b-${cite}`,
      speakerId: speaker_id,
      kind: 'point',
      emoji: null,
      text: highlight,
      cite,
      at: start,
    })
  }
  return [...sections.values()]
}

/**
 * A mark splits only when white space follows, so "3.5" stays whole. Of equally long sentences the
 * first wins, and text without a break is returned entire.
 */
function longestSentence(text: string): string {
  return text
    .split(/(?<=[.!?。！？])\s+/)
    .reduce((longest, each) => (each.length > longest.length ? each : longest))
}
