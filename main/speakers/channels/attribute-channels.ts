/*
 * Settles for each line which lane it belongs to, then rewrites speaker ids to match the lanes.
 * With a channel timeline the lanes alone decide. Without one, the speaker who overlaps the user's
 * ranges longest becomes id 0 first, so that labelByChannel can tell a remote line that carries
 * the user's id.
 */
import type { Utterance } from '../../../common/meeting.ts'
import type { TimeSpan } from '../../../common/speakers/diarization.ts'
import { withSpeaker } from '../lines/word-groups.ts'
import { keyWithLargestTotal, minBy } from '../ranking.ts'
import { overlapWithAll } from '../segments/segment.ts'
import { detectChannelInversion } from './inversion.ts'
import { type LaneEvidence, sideOf } from './sides.ts'

/** Makes whoever speaks into the microphone speaker 0, and numbers the others from 1. */
export function attributeChannels(lines: Utterance[], evidence: LaneEvidence): Utterance[] {
  const sided = lines.map(line => ({ ...line, channel: sideOf(line, line.channel, evidence) }))
  // Null equals no speaker id, so a diarizer's 0 on the remote lane stays a person of its own
  // here.
  if (evidence.channelTimeline) return labelByChannel(sided, null)
  const user = dominantOverlapSpeaker(sided, evidence.meRanges ?? [])
  const grounded = user === undefined ? sided : moveSpeakerToZero(sided, user)
  const inversion = detectChannelInversion(grounded)
  // A swap is only logged, and the labels still follow the lanes as they stand.
  if (inversion) console.warn(`[Diar] the lanes seem swapped from ${inversion.crossoverTime.toFixed(1)} s`)
  return labelByChannel(grounded, 0)
}

function dominantOverlapSpeaker(lines: Utterance[], ranges: readonly TimeSpan[]): number | undefined {
  const overlaps = lines.map(line => [line.speaker_id, overlapWithAll(line, ranges)] as const)
  return keyWithLargestTotal(overlaps.filter(([, seconds]) => seconds > 0))
}

function moveSpeakerToZero(lines: Utterance[], id: number): Utterance[] {
  // A Set keeps the order of insertion: with user 2 and lines by 0, 2, 1 the order is [2, 0, 1],
  // so 2 becomes 0, 0 becomes 1 and 1 becomes 2.
  const order = [...new Set([id, ...lines.map(line => line.speaker_id)])]
  return lines.map(line => ({ ...line, speaker_id: order.indexOf(line.speaker_id) }))
}

/** A remote line with the user's id can't be the user's, and goes to the remote speaker nearest in time. */
function labelByChannel(lines: Utterance[], userId: number | null): Utterance[] {
  const remote = lines.filter(line => line.channel !== 0 && line.speaker_id !== userId)
  const order = [...new Set(remote.map(line => line.speaker_id))]
  return lines.map(line => {
    if (line.channel === 0) return withSpeaker(line, 0)
    const like =
      line.speaker_id === userId ? minBy(remote, other => Math.abs(other.start - line.start)) : line
    // Without a remote line to lean on, the speaker is 1.
    return withSpeaker(line, like ? order.indexOf(like.speaker_id) + 1 : 1)
  })
}
