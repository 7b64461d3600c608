import type { StoredLine } from '../../common/meeting.ts'

type Lines = readonly Pick<StoredLine, 'speaker_id' | 'start' | 'end'>[]

/** One voice may take this much more of the talking than before; beyond it, voices were thrown together. */
const TOLERATED_SHARE_GAIN = 0.12

export function distinctSpeakerCount(lines: Lines): number {
  return new Set(lines.map(line => line.speaker_id)).size
}

/** The part of the talking that the most talkative speaker has. */
export function dominantSpeakerShare(lines: Lines): number {
  const seconds = new Map<number, number>()
  for (const { speaker_id, start, end } of lines) {
    seconds.set(speaker_id, (seconds.get(speaker_id) ?? 0) + Math.max(0, end - start || 0))
  }
  const sums = [...seconds.values()]
  const all = sums.reduce((sum, each) => sum + each, 0)
  return all === 0 ? 1 : Math.max(...sums) / all
}

/** Whether the new lines tell the speakers apart worse than the old ones did, and must not replace them. */
export function replacementGuard(before: Lines, after: Lines): boolean {
  if (before.length === 0 || after.length === 0) return false
  const speakers = distinctSpeakerCount(before)
  if (speakers < 2) return false
  const gain = dominantSpeakerShare(after) - dominantSpeakerShare(before)
  return distinctSpeakerCount(after) < speakers || gain > TOLERATED_SHARE_GAIN
}
