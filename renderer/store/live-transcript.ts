import type { MeetingSpeaker, Utterance } from '../../common/meeting.ts'
import { defaultSpeakerLabel, nextSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { assignedByHand, correctLine, type LineCorrection } from '../../common/transcript/transcript-edit.ts'

/** Language code to line id to the translation and the text it was made from. */
type Translations = ReadonlyMap<string, ReadonlyMap<string, { source: string; text: string }>>

/** The part of the meeting store that the recogniser and the user write together. */
export interface LiveTranscript {
  utterances: Utterance[]
  speakers: MeetingSpeaker[]
  translationTarget: string
  translations: Translations
}

/** How long lines of one speaker were taken over by others, in the order it first happened. */
export type TakeoverTally = Map<number, Map<number, number>>

const SAME_START_MS = 300

/** The text as the ear has it: neither white space nor punctuation, in lower case. */
function bareText(text: string): string {
  return text.replace(/[\s\p{P}]/gu, '').toLowerCase()
}

/** The line with the stored translation that still fits its text; the same line when that changes nothing. */
export function overlayTranslation(line: Utterance, target: string, translations: Translations): Utterance {
  const stored = translations.get(target)?.get(line.id)
  const translation = stored && stored.source === line.text.trim() ? stored.text : undefined
  if (line.translation === translation) return line
  const { translation: _old, ...plain } = line
  return translation === undefined ? plain : { ...plain, translation }
}

export function overlayFinalLines(
  lines: Utterance[],
  target: string,
  translations: Translations,
): Utterance[] {
  return lines.map(line => (line.is_final ? overlayTranslation(line, target, translations) : line))
}

/** Takes in a line of the recogniser. Returns only what changed: nothing for a line that is there already. */
export function addUtterance(
  state: LiveTranscript,
  given: Utterance,
  tally: TakeoverTally,
): Partial<Pick<LiveTranscript, 'utterances' | 'speakers'>> {
  const line = given.is_final ? withCorrections(state, given) : given
  const kept: Utterance[] = []
  const displaced: Utterance[] = []
  for (const present of state.utterances) (isDisplaced(present, line) ? displaced : kept).push(present)

  if (line.is_final) {
    if (!line.text.trim() && line.words.length === 0) return displaced.length ? { utterances: kept } : {}
    const repeated = kept.some(
      other =>
        other.is_final &&
        other.speaker_id === line.speaker_id &&
        other.text === line.text &&
        other.start === line.start,
    )
    if (repeated) return {}
  }
  const speakers = takeOverNames(state.speakers, displaced, kept, line, tally)
  return {
    utterances: byStart([...kept, line]),
    ...changed(state.speakers, withSpeaker(speakers, line.speaker_id)),
  }
}

/** Shows what is being said right now; final lines stay untouched. */
export function updateInterimUtterance(
  state: LiveTranscript,
  line: Utterance,
): Partial<Pick<LiveTranscript, 'utterances' | 'speakers'>> {
  const lines = [...state.utterances]
  const sameId = lines.findLastIndex(each => !each.is_final && each.id === line.id)
  const at =
    sameId >= 0 ? sameId : lines.findLastIndex(each => !each.is_final && each.speaker_id === line.speaker_id)
  if (at >= 0) lines[at] = line
  else lines.push(line)
  return {
    utterances: byStart(lines),
    ...changed(state.speakers, withSpeaker(state.speakers, line.speaker_id)),
  }
}

/** The recogniser found that two of its speakers are one person. Lines the user assigned stay where they are. */
export function moveSpeakerLines(
  state: LiveTranscript,
  fromId: number,
  toId: number,
): Pick<LiveTranscript, 'utterances' | 'speakers'> {
  const utterances = state.utterances.map(line =>
    line.speaker_id === fromId && !line.speakerEdited
      ? {
          ...line,
          speaker_id: toId,
          words: line.words.map(word => (word.speaker === fromId ? { ...word, speaker: toId } : word)),
        }
      : line,
  )
  const from = state.speakers.find(speaker => speaker.id === fromId)
  const to = state.speakers.find(speaker => speaker.id === toId)
  const label =
    from && isNamed(from) && !(to && isNamed(to)) ? from.label : (to?.label ?? defaultSpeakerLabel(toId))
  const stays = utterances.some(line => line.speaker_id === fromId)
  const others = state.speakers.filter(speaker => speaker.id !== toId && (speaker.id !== fromId || stays))
  return { utterances, speakers: [...others, { ...to, id: toId, label }].toSorted((a, b) => a.id - b.id) }
}

/** The user corrects a final line. Returns null when nothing is different. */
export function editLine(
  state: LiveTranscript,
  id: string,
  correction: LineCorrection,
): { line: Utterance; change: Pick<LiveTranscript, 'utterances' | 'speakers'> } | null {
  const at = state.utterances.findIndex(line => line.is_final && line.id === id)
  const corrected = correctLine(state.utterances, state.speakers, at, correction)
  const line = corrected?.lines[at]
  return corrected && line
    ? { line, change: { utterances: corrected.lines, speakers: corrected.speakers } }
    : null
}

function isNamed(speaker: MeetingSpeaker): boolean {
  return speaker.label !== defaultSpeakerLabel(speaker.id)
}

/** A final line that comes again keeps what the user corrected in it. */
function withCorrections(state: LiveTranscript, given: Utterance): Utterance {
  const line = overlayTranslation(given, state.translationTarget, state.translations)
  const before = state.utterances.find(each => each.is_final && each.id === given.id)
  if (!before?.textEdited && !before?.speakerEdited) return line
  let corrected = line
  if (before.textEdited) {
    const { translation: _new, ...plain } = corrected
    corrected = {
      ...plain,
      text: before.text,
      textEdited: true,
      ...(before.translation === undefined ? {} : { translation: before.translation }),
    }
  }
  return before.speakerEdited ? assignedByHand(corrected, before.speaker_id) : corrected
}

function isDisplaced(present: Utterance, line: Utterance): boolean {
  if (present.id === line.id) return true
  // an empty line takes back a guess, and knows nothing of the speaker's others
  if (present.is_final || !line.text.trim()) return false
  return present.speaker_id === line.speaker_id || isCovered(present, line)
}

/** The same words, first heard from another speaker. */
function isCovered(interim: Utterance, line: Utterance): boolean {
  return (
    line.is_final &&
    Math.round(Math.abs(interim.start - line.start) * 1000) < SAME_START_MS &&
    bareText(line.text).startsWith(bareText(interim.text))
  )
}

/**
 * When the recogniser gives all lines of a named speaker to others, the name follows to whoever took over the
 * most; the new line's speaker wins a tie.
 */
function takeOverNames(
  roster: MeetingSpeaker[],
  displaced: Utterance[],
  kept: Utterance[],
  line: Utterance,
  tally: TakeoverTally,
): MeetingSpeaker[] {
  let speakers = roster
  for (const { speaker_id: lost, start, end } of displaced) {
    if (lost === line.speaker_id) continue
    const heirs = tally.get(lost) ?? new Map<number, number>()
    tally.set(
      lost,
      heirs.set(line.speaker_id, (heirs.get(line.speaker_id) ?? 0) + Math.max(0.01, end - start)),
    )
    if (kept.some(each => each.speaker_id === lost)) continue
    let heir = line.speaker_id
    for (const [id, seconds] of heirs) if (seconds > (heirs.get(heir) ?? 0)) heir = id
    const named = speakers.find(speaker => speaker.id === lost)
    const taker = speakers.find(speaker => speaker.id === heir)
    if (!named || !isNamed(named) || (taker && isNamed(taker))) continue
    speakers = [
      ...speakers.filter(speaker => speaker.id !== lost && speaker.id !== heir),
      { ...taker, id: heir, label: named.label },
    ]
  }
  return speakers
}

function withSpeaker(speakers: MeetingSpeaker[], id: number): MeetingSpeaker[] {
  if (speakers.some(speaker => speaker.id === id)) return speakers
  const usual = defaultSpeakerLabel(id)
  // the user may have added a speaker of that name
  const isTaken = speakers.some(speaker => speaker.label === usual)
  return [...speakers, { id, label: isTaken ? nextSpeakerLabel(speakers) : usual }]
}

function changed(before: MeetingSpeaker[], speakers: MeetingSpeaker[]): { speakers?: MeetingSpeaker[] } {
  return speakers === before ? {} : { speakers }
}

function byStart(lines: Utterance[]): Utterance[] {
  return lines.toSorted((a, b) => a.start - b.start)
}
