import type { MeetingMetadata, StoredLine } from '../../common/meeting.ts'
import { joinRenumbered } from '../../common/speakers/speaker-continuity.ts'
import { isNamedSpeaker } from '../../common/speakers/speaker-labels.ts'

type Lines = readonly Pick<StoredLine, 'speaker_id' | 'start' | 'end' | 'gapBefore' | 'gapAfter'>[]

/** One voice may take this much more of the talking than before; beyond it, voices were thrown together. */
const TOLERATED_SHARE_GAIN = 0.12
/** Whoever had less of the talking, and no name, may be a mistake of the live text. */
const HEARD_SHARE = 0.02
/** Less than this in a gap is the edge of a line beside it. */
const FILLED_SEC = 1

export function distinctSpeakerCount(lines: Lines): number {
  return new Set(lines.map(line => line.speaker_id)).size
}

/** The part of the talking that the most talkative speaker has. */
export function dominantSpeakerShare(lines: Lines): number {
  const talked = [...secondsOfEach(lines).values()]
  const all = sum(talked)
  return all === 0 ? 1 : Math.max(...talked) / all
}

function secondsOfEach(lines: Lines): Map<number, number> {
  const seconds = new Map<number, number>()
  for (const { speaker_id, start, end } of lines) {
    seconds.set(speaker_id, (seconds.get(speaker_id) ?? 0) + Math.max(0, end - start || 0))
  }
  return seconds
}

const sum = (seconds: number[]) => seconds.reduce((all, each) => all + each, 0)

/** Whether the new lines tell the speakers apart worse than the old ones did, and must not replace them. */
export function replacementGuard(
  before: Lines,
  after: Lines,
  meeting: Partial<MeetingMetadata> = {},
): boolean {
  if (before.length === 0 || after.length === 0) return false
  const toldApart = joinRenumbered(before, after, meeting)
  const talked = secondsOfEach(toldApart)
  const least = HEARD_SHARE * sum([...talked.values()])
  const named = new Set(meeting.speakers?.filter(each => isNamedSpeaker(each, meeting)).map(({ id }) => id))
  const speakers = [...talked.keys()].filter(id => named.has(id) || talked.get(id)! >= least)
  if (speakers.length < 2) return false
  const found = new Set(after.map(line => line.speaker_id))
  const keepsNames = speakers.every(id => found.has(id) || !named.has(id))
  // more text is worth a slip in who said it, but not the loss of a name or of everybody
  if (found.size > 1 && keepsNames && fillsGap(before, after)) return false
  const gain = dominantSpeakerShare(after) - dominantSpeakerShare(toldApart)
  return found.size < speakers.length || gain > TOLERATED_SHARE_GAIN
}

/** Whether the new lines have text where live text was interrupted. */
function fillsGap(before: Lines, after: Lines): boolean {
  const gaps = before.flatMap(({ start, end, gapBefore = 0, gapAfter = 0 }) => [
    { start: start - gapBefore, end: start },
    { start: end, end: end + gapAfter },
  ])
  return gaps.some(gap =>
    after.some(line => Math.min(line.end, gap.end) - Math.max(line.start, gap.start) > FILLED_SEC),
  )
}
