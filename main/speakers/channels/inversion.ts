/*
 * Tests each allowed split of the sorted lines for one pattern: speaker 0 and channel 0 go
 * together on one side and not on the other. Running totals of the agreeing lines give the score
 * of a split without counting again.
 */
import type { StoredLine } from '../../../common/meeting.ts'
import { maxBy } from '../ranking.ts'
import { sortedByStart } from '../segments/segment.ts'

const MIN_SHARE = 0.6
const MIN_LINES = 2

interface ChannelInversion {
  /** In order of start. */
  crossoverIndex: number
  crossoverTime: number
  /** The user's channel before the crossover. */
  firstChannel: number
}

/** Finds the point, if any, from which speaker 0 sits on the other lane: the lanes were swapped mid-meeting. */
export function detectChannelInversion(
  lines: readonly Pick<StoredLine, 'start' | 'channel' | 'speaker_id'>[],
): ChannelInversion | null {
  const sorted = sortedByStart(lines)
  const n = sorted.length
  const agreeingBefore = [0]
  for (const { speaker_id, channel } of sorted) {
    // A line agrees when speaker and channel are both 0 or both something else.
    agreeingBefore.push(agreeingBefore.at(-1)! + Number((speaker_id === 0) === (channel === 0)))
  }
  const agreeing = agreeingBefore[n]!
  // With five agreeing lines and then five others, the split at 5 has before 5 and after 10 - 5 -
  // 0 = 5, so it explains all ten.
  const splits = agreeingBefore.flatMap((before, at) => {
    if (at < MIN_LINES || at > n - MIN_LINES) return []
    const after = agreeing - before
    return [
      { at, firstChannel: 0, before, after: n - at - after },
      { at, firstChannel: 1, before: at - before, after },
    ]
  })
  const best = maxBy(splits, ({ before, after }) => before + after)
  // A split has to explain more lines than one fixed assignment for the whole meeting does.
  if (!best || best.before + best.after <= Math.max(agreeing, n - agreeing)) return null
  // Both sides must hold by themselves, or a long consistent stretch would carry a short random
  // one.
  if (best.before / best.at < MIN_SHARE || best.after / (n - best.at) < MIN_SHARE) return null
  return { crossoverIndex: best.at, crossoverTime: sorted[best.at]!.start, firstChannel: best.firstChannel }
}
