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
