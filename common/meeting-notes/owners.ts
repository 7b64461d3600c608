import { normalizeNameKey } from '../identity/name-key.ts'
import type { MeetingSpeaker, NotesBullet } from '../meeting.ts'
import { CJK } from '../scripts.ts'
import { defaultSpeakerLabel, isOwnLabel } from '../speakers/speaker-labels.ts'
import { distinctValues } from '../values.ts'

const SEVERAL = /[,&/+、]|\s(?:and|und|et|y|e)\s/

const NOBODY = ['', 'unassigned', 'nobody', 'none']
const MAX_OWNER_CHARS = 40

/** Notes are written for speakers among whom the user is labelled "Me". */
export function notesSpeakerName(speaker: MeetingSpeaker | undefined, selfName: string | null): string {
  if (!speaker) return 'Unknown'
  if (isOwnLabel(speaker.label)) return selfName?.trim() || 'Me'
  return speaker.label.trim() || defaultSpeakerLabel(speaker.id)
}

/** "Anna", "Anna B." and "Anna Berg" may be one person, 佐藤 and 佐藤直人 too; "Anna Berg" and "Anna Lind" are two. */
function mayBeSameName(a: string, b: string): boolean {
  const [words, others] = [a, b].map(name => name.split(/[\s.]+/).filter(Boolean)) as [string[], string[]]
  return (
    (words[0] === others[0] || CJK.test(a)) &&
    words.every((word, i) => {
      const other = others[i] ?? word
      return word.startsWith(other) || other.startsWith(word)
    })
  )
}

/** The speaker whom the model means by a name, else the name as written. */
export function matchActionOwner(
  written: string,
  speakers: readonly MeetingSpeaker[],
  selfName: string | null,
): Pick<NotesBullet, 'ownerId' | 'owner'> {
  const owner = written.replace(/[@＠]/g, '').trim()
  const wanted = normalizeNameKey(owner)
  if (NOBODY.includes(wanted)) return {}
  const keys = speakers.map(speaker => normalizeNameKey(notesSpeakerName(speaker, selfName)))
  // whole names first: "Speaker 3" and "Speaker 2" share their first word, and so may two people
  const alike =
    wanted.startsWith('speaker') || SEVERAL.test(owner) ? [] : keys.filter(key => mayBeSameName(key, wanted))
  const key = keys.find(each => each === wanted) ?? (new Set(alike).size === 1 ? alike[0] : undefined)
  const called = speakers.filter((_, i) => keys[i] === key)
  const isOnePerson = distinctValues(called.map(({ entityId }) => entityId)).length <= 1
  const speaker =
    (isOnePerson ? called[0] : undefined) ??
    (selfName && isOwnLabel(owner) ? speakers.find(({ label }) => isOwnLabel(label)) : undefined)
  return speaker ? { ownerId: speaker.id } : { owner: owner.slice(0, MAX_OWNER_CHARS) }
}
