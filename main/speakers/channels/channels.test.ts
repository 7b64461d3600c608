/*
 * Checks the lane decision from energies, the labelling it leads to, and the search for swapped
 * lanes, with numbers small enough to follow by hand.
 */
import { expect, test } from 'vitest'
import { line, turns } from '../../../tests/support/spoken-lines.ts'
import { attributeChannels } from './attribute-channels.ts'
import { detectChannelInversion } from './inversion.ts'
import { channelFromEnergy } from './sides.ts'

// 2 against 1 passes the plain ratio of 1.6 but not the 2.4 asked for under bleed, and as the
// system isn't louder either, that row stays undecided. The last row is below the silence limit on
// both lanes.
test.each([
  [2, 1, false, 0],
  [2, 1, true, null],
  [1, 1.5, false, 1],
  [0.00005, 0.00008, false, null],
])('microphone %d against system %d, bleed %s', (mic, system, bleed, side) => {
  expect(channelFromEnergy(mic, system, bleed)).toBe(side)
})

test("measured energies outweigh the diarizer's idea of who the user is", () => {
  // Frames of just over 10 s put the three lines in frames 0, 1 and 2, so only the middle one is
  // the user's.
  const channelTimeline = { frameCount: 3, frameMs: 10_001, micEnergy: [0, 9, 0], systemEnergy: [1, 0, 1] }
  const lines = attributeChannels([line(0, 1, 9), line(0, 11, 19), line(5, 21, 29)], { channelTimeline })
  expect(lines.map(each => [each.speaker_id, each.channel, each.words[0]?.speaker])).toEqual([
    [1, 1, 1],
    [0, 0, 0],
    [2, 1, 2],
  ])
})

test('lanes that swap halfway are noticed', () => {
  const lines = turns(0, 1, 0, 1, 0, 1, 0, 1, 0, 1).map(each => ({ ...each, channel: each.speaker_id }))
  expect(detectChannelInversion(lines)).toBeNull()
  // The lanes are mirrored from index 5 on, which is where the crossover has to be found.
  const swapped = lines.map((each, i) => (i < 5 ? each : { ...each, channel: 1 - each.channel }))
  expect(detectChannelInversion(swapped)).toEqual({ crossoverIndex: 5, crossoverTime: 50, firstChannel: 0 })
})
