/*
 * Puts a speaker on each word of a transcript line and cuts the line where the speaker changes.
 * `relabelWords` asks the timeline word by word, fills the gaps, smooths out short runs and moves
 * the changes to natural breaks; `splitBySpeaker` makes the pieces from such labels. Labels run
 * parallel to the words, index by index, and each step returns a new array. `wordsSpeaker` stands
 * apart and picks one speaker for a group of words.
 */
import type { TranscriptWord, Utterance } from '../../../common/meeting.ts'
import { joinWords } from '../../../common/speech/word-spacing.ts'
import { speakerRuns } from '../lines/word-groups.ts'
import { keyWithLargestTotal, maxBy, minBy, totals } from '../ranking.ts'
import type { SpeakerTimeline } from './speaker-timeline.ts'

/** The engine's speakers are 0 to 7; where it names nobody, the speech service's speaker is shifted past them. */
export const SERVICE_SPEAKER_OFFSET = 8
const INTERIM_TOLERANCE_SEC = 0.3
const LINE_TOLERANCE_SEC = 3
const ISLAND_SEC = 0.7
const EDGE_SEC = 0.3
const ONSET_SEC = 2
const SETTLE_SEC = 0.6
const FARTHEST_SHIFT_SEC = 0.5
const PAUSE_SEC = 0.15
const CJK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]/u

type Words = readonly TranscriptWord[]

/** Consecutive words of one label; `to` is exclusive. */
interface Run {
  from: number
  to: number
  speaker: number
  seconds: number
}

export function wordsSpeaker(words: Words, timeline: SpeakerTimeline): number | undefined {
  return keyWithLargestTotal(
    words.flatMap(({ start, end }) => {
      const speaker = timeline.speakerFor(start, end, INTERIM_TOLERANCE_SEC)
      return speaker === undefined ? [] : [[speaker, Math.max(0.01, end - start)] as const]
    }),
  )
}

/** The speaker of each word of a final line. `previous` spoke just before it. */
export function relabelWords(line: Utterance, timeline: SpeakerTimeline, previous?: number): number[] {
  const { words } = line
  const heard = words.map(({ start, end }) => timeline.speakerFor(start, end))
  // Words before the first heard one take its speaker, and later gaps take the speaker before
  // them: heard [–, 2, –, 1] becomes [2, 2, 2, 1]. The wider searches matter only when no word was
  // heard; at the end of them service speaker 1 becomes 9.
  let last =
    heard.find(speaker => speaker !== undefined) ??
    timeline.speakerFor(line.start, line.end, LINE_TOLERANCE_SEC) ??
    timeline.lastSpeaker(line.end) ??
    line.speaker_id + SERVICE_SPEAKER_OFFSET
  const filled = heard.map(speaker => {
    last = speaker ?? last
    return last
  })
  const smoothed = smoothSpeakerLabels(words, withWholeWords(words, filled), previous)
  return snapSpeakerChanges(words, withWholeWords(words, smoothed))
}

/** In a spaced script, the pieces of one word have one speaker. */
function withWholeWords(words: Words, given: number[]): number[] {
  const labels = [...given]
  words.forEach(({ sp, word }, i) => {
    // Goes left to right, so a third piece takes the label that the second has just taken from the
    // first.
    if (i > 0 && sp === false && !CJK.test(word)) labels[i] = labels[i - 1]!
  })
  return labels
}

function runsOf(words: Words, labels: number[]): Run[] {
  const starts = [...labels.keys()].filter(i => labels[i] !== labels[i - 1])
  return starts.map((from, n) => {
    const to = starts[n + 1] ?? labels.length
    return { from, to, speaker: labels[from]!, seconds: words[to - 1]!.end - words[from]!.start }
  })
}

type Reassignment = [run: Run, speaker: number] | undefined

export function smoothSpeakerLabels(words: Words, raw: number[], previous?: number): number[] {
  const labels = [...raw]
  // Runs are computed anew for each application, as the last one may have merged some. A change
  // returns the array, which keeps the `while` loops going; each reassigned run joins a neighbour,
  // so the number of runs falls and the loops end.
  const apply = (rule: (runs: Run[]) => Reassignment) => {
    const [run, speaker] = rule(runsOf(words, labels)) ?? []
    return run && speaker !== undefined && labels.fill(speaker, run.from, run.to)
  }
  while (apply(islandBetweenEquals));
  apply(runs => lateOnset(runs, raw, previous))
  while (apply(shortEdgeOrIsland));
  return labels
}

function islandBetweenEquals(runs: Run[]): Reassignment {
  const i = runs.findIndex(
    (run, n) => n > 0 && run.seconds < ISLAND_SEC && runs[n - 1]!.speaker === runs[n + 1]?.speaker,
  )
  return i < 0 ? undefined : [runs[i]!, runs[i - 1]!.speaker]
}

/** The model holds on to the last speaker for a moment after somebody else has begun. */
function lateOnset([first, ...rest]: Run[], raw: number[], previous: number | undefined): Reassignment {
  if (!first || first.speaker !== previous || first.seconds >= ONSET_SEC) return
  const others = totals(rest.filter(run => run.speaker !== previous).map(run => [run.speaker, run.seconds]))
  const [speaker, seconds = 0] = maxBy(others, ([, total]) => total) ?? []
  if (speaker === undefined || seconds < SETTLE_SEC || rest[0]?.speaker !== speaker) return
  // The newcomer must have been heard within the opening run before smoothing. With previous 1 and
  // words of 0.3 s labelled [1, 2, 1, 2, 2, 2], the island goes first, which leaves 0.9 s of 1
  // before 0.9 s of 2; the raw 2 at index 1 then gives the whole line to 2.
  return raw.slice(0, first.to).includes(speaker) ? [first, speaker] : undefined
}

function shortEdgeOrIsland(runs: Run[]): Reassignment {
  if (runs.length < 2) return
  if (runs[0]!.seconds < EDGE_SEC) return [runs[0]!, runs[1]!.speaker]
  if (runs.at(-1)!.seconds < EDGE_SEC) return [runs.at(-1)!, runs.at(-2)!.speaker]
  // An inner run of 0.5 s between runs of 2 s and 1 s goes to the speaker of the 2 s.
  const i = runs.findIndex((run, n) => n > 0 && n < runs.length - 1 && run.seconds < ISLAND_SEC)
  return i < 0 ? undefined : [runs[i]!, maxBy([runs[i - 1]!, runs[i + 1]!], run => run.seconds)!.speaker]
}

function isSpeakerBoundary(words: Words, i: number): boolean {
  const [before, word] = [words[i - 1], words[i]]
  if (!before || !word) return true
  return (
    /[、。,.!?！？…]$/.test(before.punctuated_word || before.word) ||
    word.start - before.end >= PAUSE_SEC ||
    (word.sp !== false && !CJK.test(word.word))
  )
}

/** Moves each change of speaker to a nearby pause, punctuation mark or start of a word. */
export function snapSpeakerChanges(words: Words, given: number[]): number[] {
  const labels = [...given]
  const changes = () =>
    runsOf(words, labels)
      .slice(1)
      .map(run => run.from)
  for (const at of changes()) {
    if (isSpeakerBoundary(words, at)) continue
    // A change stays strictly between its neighbours, so that no run loses its last word. Both are
    // looked up again because earlier rounds may have moved them.
    const lower = changes().findLast(other => other < at) ?? 0
    const upper = changes().find(other => other > at) ?? words.length
    const shift = (i: number) => Math.abs(words[i]!.start - words[at]!.start)
    const boundaries = [...words.keys()].filter(
      i => i > lower && i < upper && shift(i) <= FARTHEST_SHIFT_SEC && isSpeakerBoundary(words, i),
    )
    // With a change at 10.0 s and boundaries at 9.7 and 10.4, the shifts are 0.3 and 0.4, so it
    // moves back and the words between go to the new speaker; moving forward would leave them with
    // the old one.
    const to = minBy(boundaries, shift) ?? at
    if (to > at) labels.fill(labels[at - 1]!, at, to)
    else labels.fill(labels[at]!, to, at)
  }
  return labels
}

/** One piece for each speaker; the first keeps the line's id and translation. */
export function splitBySpeaker(line: Utterance, labels: number[]): Utterance[] {
  // `labels` needs an entry for each word. With a single speaker the line keeps its own text and
  // times, and only the speaker and the words are replaced.
  const groups = speakerRuns(line.words.map((word, i) => ({ ...word, speaker: labels[i]! })))
  if (groups.length === 0) return [line]
  const { translation: _ofTheFirst, ...untranslated } = line
  return groups.map((words, n) => ({
    ...(n === 0 ? line : { ...untranslated, id: `${line.id}~${n}` }),
    speaker_id: words[0]!.speaker,
    words,
    ...(groups.length > 1 && {
      text: joinWords(words),
      start: words[0]!.start,
      end: words.at(-1)!.end,
      confidence: words.reduce((sum, word) => sum + word.confidence, 0) / words.length,
    }),
  }))
}
