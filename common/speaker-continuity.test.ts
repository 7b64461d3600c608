/*
 * Runs the carrying of names through its three ways of matching: by voice, by the times of the
 * lines, and by id. The first table and the threshold test pass no lines, so voices or ids decide
 * there. The last table gives the old speaker no voice, which brings the lines into play.
 */
import { expect, test } from 'vitest'
import type { MeetingSpeaker } from './meeting.ts'
import { mapSpeakerContinuity } from './speaker-continuity.ts'

/** New speakers sound like the axes; an old one's numbers are then its similarities to them. */
const voice = (...similarities: number[]) => {
  // The last number fills the vector up to length 1, so its cosine with an axis is just the number
  // given for that axis.
  const rest = 1 - similarities.reduce((sum, each) => sum + each ** 2, 0)
  return [...similarities, Math.sqrt(Math.max(0, rest))]
}
const found: MeetingSpeaker[] = [
  { id: 0, label: 'Speaker 1', embedding: [1, 0, 0] },
  { id: 1, label: 'Speaker 2', embedding: [0, 1, 0] },
]
/**
 * Ids 3 and 4 belong to no new speaker, so a match by id can't place these two by accident.
 */
const ana = (embedding?: number[]) => ({ id: 3, label: 'Ana', embedding })
const ben = (embedding?: number[]) => ({ id: 4, label: 'Ben', embedding })

// Each row holds the old speakers, the labels expected, and the names missed with their best
// similarity. Ben is reported with 0.59, not 0.8, because Ana at 0.9 has already taken Speaker 1
// when his pair with it comes up.
test.each([
  [
    'nobody was named',
    [
      { id: 0, label: 'Me', embedding: voice(1, 0) },
      { id: 1, label: 'Speaker 2' },
    ],
    ['Speaker 1', 'Speaker 2'],
    [],
  ],
  ['the closer voice gets the name', [ana(voice(0.76, 0.6))], ['Ana', 'Speaker 2'], []],
  [
    'one name each, the closest first',
    [ben(voice(0.8, 0.59)), ana(voice(0.9, 0))],
    ['Ana', 'Speaker 2'],
    [['Ben', 0.59]],
  ],
  ['a voice of another make never matches', [ana([1])], ['Speaker 1', 'Speaker 2'], [['Ana', 0]]],
  ['without voices the ids decide', [{ id: 1, label: 'Cleo' }, ana()], ['Speaker 1', 'Cleo'], []],
  [
    'a named speaker without a voice is reported',
    [ana(voice(0.9, 0)), ben()],
    ['Ana', 'Speaker 2'],
    [['Ben', 0]],
  ],
] as Array<[string, MeetingSpeaker[], string[], Array<[string, number]>]>)(
  '%s',
  (_what, old, labels, missed) => {
    const result = mapSpeakerContinuity(old, found)
    expect(result.speakers.map(speaker => speaker.label)).toEqual(labels)
    expect(result.uncertain).toBe(missed.length > 0)
    expect(result.belowThreshold).toEqual(
      missed.map(([label, similarity]) => ({ label, bestSimilarity: expect.closeTo(similarity) })),
    )
  },
)

test('a similarity of exactly 0.75 carries the name', () => {
  // The old vector has length √(9+1+1+1+4) = 4 and a dot product of 3 with this one, so the cosine
  // is 3/4 without rounding.
  const speaker = { id: 0, label: 'Speaker 1', embedding: [1, 0, 0, 0, 0] }
  expect(mapSpeakerContinuity([ana([3, 1, 1, 1, 2])], [speaker]).speakers[0]?.label).toBe('Ana')
})

const turns = (...ids: number[]) => ids.map((speaker_id, i) => ({ speaker_id, start: i, end: i + 1 }))

// Cleo is old speaker 1. When swallowed, she has 1 of the 3 seconds of new speaker 1, which isn't
// more than half, so her name is reported as lost. Without earlier lines nothing coincides and the
// id decides.
test.each<[string, number[], number[], string[], boolean]>([
  ['numbered the other way round', [0, 1, 0], [1, 0, 1], ['Cleo', 'Speaker 2'], false],
  ['split in two', [1, 1, 1], [0, 1, 1], ['Speaker 1', 'Cleo'], false],
  ['swallowed by another', [0, 1, 0, 2], [1, 1, 1, 0], ['Speaker 1', 'Speaker 2'], true],
  ['without earlier lines', [], [0, 1], ['Speaker 1', 'Cleo'], false],
])('without voices a name follows the times of its lines: %s', (_, before, after, labels, uncertain) => {
  const lines = { before: turns(...before), after: turns(...after) }
  const result = mapSpeakerContinuity([{ id: 1, label: 'Cleo' }], found, lines)
  expect([result.speakers.map(({ label }) => label), result.uncertain]).toEqual([labels, uncertain])
})
