import type { MeetingSpeaker, NotesBullet } from '../meeting.ts'
import { defaultSpeakerLabel, isOwnLabel } from '../speakers/speaker-labels.ts'

const NOBODY = ['', 'unassigned', 'nobody', 'none']
const MAX_OWNER_CHARS = 40

/** Notes are written for speakers among whom the user is labelled "Me". */
export function notesSpeakerName(speaker: MeetingSpeaker | undefined, selfName: string | null): string {
  if (!speaker) return 'Unknown'
  if (isOwnLabel(speaker.label)) return selfName?.trim() || 'Me'
  return speaker.label.trim() || defaultSpeakerLabel(speaker.id)
}

const firstWord = (name: string) => name.split(/\s+/)[0]

/** The speaker whom the model means by a name, else the name as written. */
export function matchActionOwner(
  written: string,
  speakers: readonly MeetingSpeaker[],
  selfName: string | null,
): Pick<NotesBullet, 'ownerId' | 'owner'> {
  const owner = written.trim().replace(/^@/, '').trim()
  const wanted = owner.toLowerCase()
  if (NOBODY.includes(wanted)) return {}
  const nameOf = (speaker: MeetingSpeaker) => notesSpeakerName(speaker, selfName).toLowerCase()
  // whole names first: "Speaker 3" and "Speaker 2" share their first word, and so may two people
  const speaker =
    speakers.find(each => nameOf(each) === wanted) ??
    speakers.find(each => firstWord(wanted) !== 'speaker' && firstWord(nameOf(each)) === firstWord(wanted)) ??
    (selfName && (wanted === 'me' || wanted === 'you')
      ? speakers.find(({ label }) => isOwnLabel(label))
      : undefined)
  return speaker ? { ownerId: speaker.id } : { owner: owner.slice(0, MAX_OWNER_CHARS) }
}
