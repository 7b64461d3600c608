import type { MeetingSpeaker } from '../../common/meeting.ts'

const COLORS = 8

/** The user first, then everybody in the order in which they were first heard. */
export function speakerColor(speakerId: number, speakers: readonly MeetingSpeaker[]): string {
  const place = speakers.findIndex(speaker => speaker.id === speakerId)
  return `var(--speaker-${((place < 0 ? speakerId : place) % COLORS) + 1})`
}
