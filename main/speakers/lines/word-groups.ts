/*
 * Converts between timed words and utterances. Words get a speaker, from diarizer segments or from
 * the lane they came from, and a new utterance starts wherever the speaker changes. The grouping
 * takes the words in the order given, so they have to be in order of time beforehand.
 */
import { randomUUID } from 'node:crypto'
import type { StoredLine, TranscriptWord, Utterance } from '../../../common/meeting.ts'
import { joinWords } from '../../../common/speech/word-spacing.ts'
import { minBy } from '../ranking.ts'
import { centre, gap, instant, renumbered, type SpeakerSegment, sortedByStart } from '../segments/segment.ts'

/**
 * Line and words carry the speaker separately, and this changes both on copies, so they can't
 * drift apart.
 */
export function withSpeaker(line: Utterance, speaker: number): Utterance {
  return { ...line, speaker_id: speaker, words: line.words.map(word => ({ ...word, speaker })) }
}

/** Stored words may come from other clients, which leave fields out. */
export function wordsOf(line: StoredLine, language: string): TranscriptWord[] {
  // `??` keeps a confidence of 0 and speaker 0, while `||` also replaces empty text and an empty
  // language.
  return (line.words ?? []).map(word => ({
    ...word,
    confidence: word.confidence ?? 1,
    punctuated_word: word.punctuated_word || word.word,
    speaker: word.speaker ?? 0,
    language: word.language || language || 'en',
  }))
}

/** A line without words counts as one long word. */
export function wordsOrWholeLine(line: StoredLine, language: string): TranscriptWord[] {
  if (line.words?.length) return wordsOf(line, language)
  const { text, start, end, confidence = 1, speaker_id: speaker } = line
  const spoken = line.language || language || 'en'
  return [{ word: text, punctuated_word: text, start, end, confidence, speaker, language: spoken, sp: true }]
}

/** The stretches in which one speaker goes on. */
export function speakerRuns(words: readonly TranscriptWord[]): TranscriptWord[][] {
  const runs: TranscriptWord[][] = []
  for (const word of words) {
    const run = runs.at(-1)
    // The first word stands for its run, as all words in it share a speaker. Speakers 0, 0, 1, 0
    // make three runs, since a speaker who returns starts a new one.
    if (run?.[0]?.speaker === word.speaker) run.push(word)
    else runs.push([word])
  }
  return runs
}

export function wordsToUtterances(words: readonly TranscriptWord[]): Utterance[] {
  return speakerRuns(words).map(buildUtterance)
}

/**
 * Needs at least one word, which speakerRuns guarantees. Start, language and confidence come from
 * the first word, and the channel is 0 whoever speaks.
 */
function buildUtterance(words: TranscriptWord[]): Utterance {
  const { speaker, start, language, confidence } = words[0]!
  return {
    id: randomUUID(),
    speaker_id: speaker,
    channel: 0,
    text: joinWords(words),
    start,
    end: words.at(-1)!.end,
    language,
    confidence,
    is_final: true,
    words,
  }
}

function segmentSpeakerAt(time: number, segments: readonly SpeakerSegment[]): number {
  // Where segments overlap, the one with the nearest centre wins: at 5 s, 4 to 7 (centre 5.5)
  // beats 0 to 6 (centre 3). In a pause the segment with the smallest gap is taken, and without
  // segments the speaker is 0.
  const around = segments.filter(({ start, end }) => start <= time && time <= end)
  const point = instant(time)
  const nearest =
    minBy(around, segment => Math.abs(centre(segment) - time)) ??
    minBy(segments, segment => gap(point, segment))
  return nearest?.speaker ?? 0
}

/** Each word gets the speaker of the segment at its middle, renumbered from 0. */
export function wordsToSegmentUtterances(
  words: readonly TranscriptWord[],
  segments: readonly SpeakerSegment[],
): Utterance[] {
  return wordsToUtterances(
    renumbered(words.map(word => ({ ...word, speaker: segmentSpeakerAt(centre(word), segments) }))),
  )
}

export function mergeMeAndRemoteWords(
  own: readonly TranscriptWord[],
  remote: readonly Utterance[],
): Utterance[] {
  // Remote speakers move up by one to leave 0 to the user. Sorting single words rather than lines
  // lets an interjection by the user split a remote line in two.
  return wordsToUtterances(
    sortedByStart([
      ...own.map(word => ({ ...word, speaker: 0 })),
      ...remote.flatMap(line => withSpeaker(line, line.speaker_id + 1).words),
    ]),
  )
}
