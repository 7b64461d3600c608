import type { MeetingSpeaker } from './meeting.ts'

/** The name a speaker has until somebody gives a better one. */
export function defaultSpeakerLabel(id: number): string {
  return `Speaker ${id + 1}`
}

/** Speakers that the user adds by hand start here, far from those the recogniser finds. */
const FIRST_ADDED_SPEAKER = 1000

export function nextSpeakerId(roster: readonly MeetingSpeaker[]): number {
  return Math.max(FIRST_ADDED_SPEAKER - 1, ...roster.map(speaker => speaker.id)) + 1
}

/** The first "Speaker N" that nobody has, counting on from the size of the roster. */
export function nextSpeakerLabel(roster: readonly MeetingSpeaker[]): string {
  const taken = new Set(roster.map(speaker => speaker.label))
  let n = roster.length + 1
  while (taken.has(`Speaker ${n}`)) n += 1
  return `Speaker ${n}`
}

/** "Speaker 3", "Remote Speaker 3", "Guest", nothing: the label of somebody nobody has named yet. */
export function isGenericSpeakerLabel(label: string): boolean {
  const text = label.trim()
  return text === '' || /^(?:(?:[a-z.]+\s+){0,2}speaker\s*\d+|speaker|unknown|guest)$/i.test(text)
}

/** The looser test: a speaker's number anywhere makes a label no name, as in "Speaker 3 (left early)". */
export function isPlaceholderSpeakerLabel(label: string): boolean {
  const text = label.trim()
  return text === '' || /speaker\s*\d/i.test(text) || /^(?:speaker|unknown|guest)$/i.test(text)
}

/** Whether this speaker is the user; not meant for meetings in one room, where 0 is anybody. */
export function isOwnSpeaker({ id, label }: MeetingSpeaker): boolean {
  return id === 0 || /^(?:me|myself)$/i.test(label.trim())
}

export function isNamedSpeaker(speaker: MeetingSpeaker): boolean {
  return !isOwnSpeaker(speaker) && !isGenericSpeakerLabel(speaker.label)
}

export function hasUnnamedSpeakers(roster: readonly MeetingSpeaker[]): boolean {
  return roster.some(speaker => !isOwnSpeaker(speaker) && isGenericSpeakerLabel(speaker.label))
}

/** The names that a meeting is listed with, each once whatever its letter case; "Me" is one of them. */
export function namedParticipants(roster: readonly MeetingSpeaker[] | undefined): string[] {
  const names = new Map<string, string>()
  for (const speaker of roster ?? []) {
    const name = String(speaker.label ?? '').trim()
    const key = name.toLowerCase()
    if (!isPlaceholderSpeakerLabel(name) && !names.has(key)) names.set(key, name)
  }
  return [...names.values()]
}
