import type { MeetingSpeaker } from '../../common/meeting.ts'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'

type Lines = readonly { speaker_id: number }[]

/** One unnamed speaker for each id in the lines, ascending. With `zeroIsUser`, id 0 is "Me". */
export function speakersOf(lines: Lines, { zeroIsUser = false } = {}): MeetingSpeaker[] {
  return [...new Set(lines.map(line => line.speaker_id))]
    .sort((a, b) => a - b)
    .map(id => ({ id, label: zeroIsUser && id === 0 ? 'Me' : defaultSpeakerLabel(id) }))
}

/** Also those in between who never speak: the user keeps id 0 in a meeting where they only listened. */
export function speakersUpToMax(lines: Lines): MeetingSpeaker[] {
  const highest = lines.reduce((max, line) => Math.max(max, line.speaker_id), 0)
  return Array.from({ length: highest + 1 }, (_, id) => ({ id, label: defaultSpeakerLabel(id) }))
}
