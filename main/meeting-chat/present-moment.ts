/*
 * Builds the part of a live meeting's prompt that shows what is being said now. It puts the newest
 * finalized lines and the speech still in progress under a heading with the clock. When the
 * meeting is not live, or neither kind of speech exists, the result is an empty string, which the
 * prompt builders take to mean that there is no such section.
 */
import { formatElapsed } from '../../common/clock.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { speakerLabels } from '../../common/speakers/speaker-labels.ts'
import { formatAgo } from './numbered-transcript.ts'

const RECENT_SPEECH_MAX_LINES = 14
const RECENT_SPEECH_MIN_LINES = 3
const RECENT_SPEECH_MAX_AGE_S = 120

function recentSpeech({ utterances, speakers, duration_seconds }: MeetingChatContext): string[] {
  const labelOf = speakerLabels(speakers)
  const taken: string[] = []
  for (const { speaker_id, start, text } of utterances.slice(-RECENT_SPEECH_MAX_LINES).reverse()) {
    const age = duration_seconds - start
    // The walk goes back from the newest line and stops at the first one older than 120 seconds,
    // but not before three are taken. After a long silence the last three lines therefore still
    // appear, with their ages.
    if (age > RECENT_SPEECH_MAX_AGE_S && taken.length >= RECENT_SPEECH_MIN_LINES) break
    // With 50 utterances the newest line gets 50 and the one before it 49, the same numbers as in
    // the transcript.
    const n = utterances.length - taken.length
    taken.unshift(`[${n}] [${formatElapsed(start)}] (${formatAgo(age)} ago) ${labelOf(speaker_id)}: ${text}`)
  }
  return taken
}

export function unfinishedSpeech({ livePartial = [], speakers }: MeetingChatContext): string[] {
  const labelOf = speakerLabels(speakers)
  return livePartial
    .filter(({ text }) => text.trim())
    .map(line => `${labelOf(line.speaker_id)}: ${line.text.trim()}`)
}

/** A heading over its lines; empty without lines. */
export function headed(heading: string, lines: readonly string[]): string {
  return lines.length > 0 ? [heading, ...lines].join('\n') : ''
}

/** Repeats the end of a live transcript; without it, models answer "now" with the meeting's main topic. */
export function presentMomentSection(context: MeetingChatContext): string {
  if (!context.live) return ''
  const speech = [
    headed(
      'MOST RECENT SPEECH (the same [n] lines as above, repeated here because this is where the conversation actually is; oldest first, newest last):',
      recentSpeech(context),
    ),
    headed(
      'BEING SPOKEN RIGHT NOW (live, not yet finalized: these are the newest words, possibly mid-sentence, and the latest part of the conversation; NOT citable, no line numbers):',
      unfinishedSpeech(context),
    ),
  ].filter(Boolean)
  if (speech.length === 0) return ''
  const now = context.duration_seconds
  const last = context.utterances.at(-1)
  const lastLine = last
    ? ` Last finalized line: ${formatElapsed(last.start)} (${formatAgo(now - last.start)} ago).`
    : ''
  return `=== THE PRESENT MOMENT — read this first for anything about now ===
Clock: ${formatElapsed(now)} elapsed.${lastLine} Everything above already happened; this is where the conversation stands at this second.

${speech.join('\n\n')}
=== END OF THE PRESENT MOMENT ===`
}
