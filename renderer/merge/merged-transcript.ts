/*
 * Puts the transcripts of several meetings on one time line and gives their speakers common ids.
 * Meetings are taken by date; each one's lines move by the summed sound lengths of those before
 * it. Speaker ids mean something within one meeting only, so each is translated through a roster
 * that lives for the whole merge.
 */
import { SELF_ID } from '../../common/identity/vault-store.ts'
import type { MeetingMetadata, MeetingSpeaker, StoredLine } from '../../common/meeting.ts'
import { isGenericSpeakerLabel, isUserSpeaker, type OwnNames } from '../../common/speakers/speaker-labels.ts'
import { distinctValues } from '../../common/values.ts'

export interface MergePart {
  meta: MeetingMetadata
  utterances: StoredLine[]
  /** How long it is on the merged time line. */
  audioSeconds: number
}

type MergedTranscript = { utterances: StoredLine[] } & Required<
  Pick<
    MeetingMetadata,
    'speakers' | 'duration_seconds' | 'languages_detected' | 'date' | 'merged_from' | 'title'
  >
>

/**
 * An unreadable date counts as 0 and so sorts before dates after 1970. Equal dates keep their
 * given order, since the sort is stable.
 */
export function earliestFirst(a: MeetingMetadata, b: MeetingMetadata): number {
  return (Date.parse(a.date) || 0) - (Date.parse(b.date) || 0)
}

/** One time line. The user and people with a name stay one speaker each; nobody else is taken for the same. */
export function buildMergedTranscript(
  parts: readonly MergePart[],
  makeId: () => string,
  own?: OwnNames,
): MergedTranscript {
  const ordered = parts.toSorted((a, b) => earliestFirst(a.meta, b.meta))
  const roster = new MergedRoster(own)
  const utterances: StoredLine[] = []
  const languages: Array<string | undefined> = []
  let offset = 0
  for (const { meta, utterances: lines, audioSeconds } of ordered) {
    // The listed speakers enter the roster first, even those without a line, so they are numbered
    // before the unlisted ones of the same meeting.
    const mergedIds = new Map((meta.speakers ?? []).map(speaker => [speaker.id, roster.idOf(speaker, meta)]))
    for (const line of lines.filter(({ is_final }) => is_final !== false)) {
      // The user's id is 0, so this must be ?? and not ||.
      const speaker_id = mergedIds.get(line.speaker_id) ?? roster.addUnnamed()
      // Remembered, so that further lines by the same unlisted speaker don't each create a new
      // one.
      mergedIds.set(line.speaker_id, speaker_id)
      languages.push(line.language)
      utterances.push({
        ...line,
        id: makeId(),
        speaker_id,
        start: line.start + offset,
        end: line.end + offset,
        words: [],
      })
    }
    languages.push(...(meta.languages_detected ?? []))
    // Moves on by the length of the sound, not by the end of the last line; otherwise the text
    // would drift from the joined recording.
    offset += Math.max(0, audioSeconds)
  }
  const first = ordered[0]?.meta
  // Sorted once more, as a line may end or start beyond the sound of its own part and overlap the
  // next. In the title, the lookbehind lets a match begin only at the start of a run of spaces,
  // which spares repeated scanning of long runs.
  return {
    utterances: utterances.sort((a, b) => a.start - b.start),
    speakers: roster.speakers,
    duration_seconds: Math.round(offset),
    languages_detected: distinctValues(languages),
    date: first?.date || new Date().toISOString(),
    merged_from: ordered.map(({ meta }) => meta.meeting_id),
    title: `${(first?.title || 'Meeting').replace(/(?<!\s)\s*\(merged\)$/i, '')} (merged)`,
  }
}

class MergedRoster {
  readonly speakers: MeetingSpeaker[] = []
  readonly #named = new Map<string, number>()
  /**
   * The first unnamed speaker becomes "Speaker 2", which leaves "Speaker 1" to the user.
   */
  #lastNumber = 1
  /** 0 is kept for the user. */
  #lastId = 0
  readonly #own: OwnNames | undefined

  constructor(own?: OwnNames) {
    this.#own = own
  }

  /**
   * Asks for the user first, because a label such as "Speaker 1" can be both the user's and a
   * generic one. The user is listed once, with the label of the first appearance; later ones just
   * return 0.
   */
  idOf(speaker: MeetingSpeaker, meeting: MeetingMetadata): number {
    const { entityId } = speaker
    const label = (speaker.label ?? '').trim()
    if (isUserSpeaker(speaker, meeting, this.#own)) {
      // in one room the number doesn't say who it is
      if (!this.speakers.some(({ id }) => id === 0))
        this.speakers.push({ id: 0, label: label || 'Me', entityId: SELF_ID })
      return 0
    }
    // The same number in two meetings can be two different people, so a generic label gets a new
    // speaker each time.
    if (isGenericSpeakerLabel(label)) return this.addUnnamed(speaker.voiceHint)
    // A name seen before returns its existing id; the contact link stays that of its first
    // appearance.
    const id = this.#named.get(label) ?? this.#add({ label, ...(entityId && { entityId }) })
    this.#named.set(label, id)
    return id
  }

  addUnnamed(voiceHint?: string[]): number {
    return this.#add({ label: `Speaker ${++this.#lastNumber}`, ...(voiceHint && { voiceHint }) })
  }

  /**
   * Counts up before use, so the first id given is 1 and 0 stays free.
   */
  #add(speaker: Omit<MeetingSpeaker, 'id'>): number {
    this.speakers.push({ id: ++this.#lastId, ...speaker })
    return this.#lastId
  }
}
