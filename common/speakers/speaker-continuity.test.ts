/*
 * Checks that a new separation of a meeting keeps the speakers it had, with their ids, names and
 * contacts. The first tests match by voice alone. The large table then describes meetings as
 * sequences of turns, which carryOver turns into an old meeting and a new run before it reduces
 * the result to line ids, labels and certainty. Turns at the same position cover the same time,
 * and that is how old and new speakers are matched there. The last test looks at what else travels
 * with a speaker.
 */
import { expect, test } from 'vitest'
import type { MeetingMetadata, MeetingSpeaker, TranscriptWord } from '../meeting.ts'
import { carrySpeakersOver, mapSpeakerContinuity } from './speaker-continuity.ts'

/** New speakers sound like the axes; an old one's numbers are then its similarities to them. */
const voice = (...similarities: number[]) => {
  // Whatever the given similarities leave of a unit vector goes into the last number; Math.max
  // keeps a rounding error below zero from becoming NaN.
  const rest = 1 - similarities.reduce((sum, each) => sum + each ** 2, 0)
  return [...similarities, Math.sqrt(Math.max(0, rest))]
}
const found: MeetingSpeaker[] = [
  { id: 0, label: 'Speaker 1', embedding: [1, 0, 0] },
  { id: 1, label: 'Speaker 2', embedding: [0, 1, 0] },
]
const ana = (embedding?: number[]) => ({ id: 3, label: 'Ana', embedding })
const ben = (embedding?: number[]) => ({ id: 4, label: 'Ben', embedding })

// A vector of another length still forms pairs, with similarity 0, so the ids aren't asked. They
// decide only when no pair of voices exists at all, as for Cleo.
test.each([
  [
    'nobody was named',
    [
      { id: 0, label: 'Me', embedding: voice(1, 0) },
      { id: 1, label: 'Speaker 2' },
    ],
    ['Speaker 1', 'Speaker 2'],
  ],
  ['the closer voice gets the name', [ana(voice(0.76, 0.6))], ['Ana', 'Speaker 2']],
  ['one name each, the closest first', [ben(voice(0.8, 0.59)), ana(voice(0.9, 0))], ['Ana', 'Speaker 2']],
  ['a voice of another make never matches', [ana([1])], ['Speaker 1', 'Speaker 2']],
  ['without voices the ids decide', [{ id: 1, label: 'Cleo' }, ana()], ['Speaker 1', 'Cleo']],
  ['a named speaker without a voice is nobody', [ana(voice(0.9, 0)), ben()], ['Ana', 'Speaker 2']],
] as Array<[string, MeetingSpeaker[], string[]]>)('%s', (_what, old, labels) => {
  expect(mapSpeakerContinuity(old, found).map(speaker => speaker.label)).toEqual(labels)
})

test('a similarity of exactly 0.75 carries the name', () => {
  // 3 / √16 is exactly 0.75, and the limit itself still counts as a match.
  const speaker = { id: 0, label: 'Speaker 1', embedding: [1, 0, 0, 0, 0] }
  expect(mapSpeakerContinuity([ana([3, 1, 1, 1, 2])], [speaker])[0]?.label).toBe('Ana')
})

/** Lines of ten seconds, one after the other. */
const turns = (...ids: number[]) =>
  ids.map((speaker_id, i) => ({ speaker_id, text: `${i}`, start: i * 10, end: i * 10 + 9 }))
/**
 * Object keys come back as strings, but speakers are compared by numeric id.
 */
const roster = (labels: Record<number, string>) =>
  Object.entries(labels).map(([id, label]) => ({ id: Number(id), label }))

interface Run {
  /**
   * The old speaker id of each turn; the same position in `after` is the same stretch of time.
   */
  before: number[]
  speakers: Record<number, string>
  after: number[]
  /** What the run calls its speakers. */
  names?: Record<number, string>
  meeting?: Partial<MeetingMetadata>
}

function carryOver({ before, speakers, after, names, meeting }: Run) {
  const metadata = { ...meeting, speakers: roster(speakers) } as MeetingMetadata
  // Each id that talks gets its default label, which `names` may then override.
  const unnamed = Object.fromEntries(after.map(id => [id, `Speaker ${id + 1}`]))
  const found = { utterances: turns(...after), speakers: roster({ ...unnamed, ...names }) }
  const result = carrySpeakersOver({ metadata, utterances: turns(...before) }, found)
  // Labels are keyed by id, so this comparison doesn't depend on the order of the speakers.
  return {
    lines: result.utterances.map(line => line.speaker_id),
    labels: Object.fromEntries(result.speakers.map(({ id, label }) => [id, label])),
    uncertain: result.uncertain,
  }
}

/**
 * In these meetings id 0 can bear a name like any other, and new speakers are numbered from 0
 * rather than 1.
 */
const inPerson = { in_person: true }
// Each row gives the run, then the expected line ids, labels and uncertainty. With the speaker
// added by hand, the third voice gets id 2: id 0 is taken, and the label of id 1, "Speaker 2",
// already belongs to 1000. After the reconnect, old 1 is heard from 10 to 39 s and old 3 from 50
// to 99 s, both in new voice 0, so they become one person under Cleo's id 1. If the name came
// after the reconnect, its id 4 wins over the lower 2.
test.each<[string, Run, number[], Record<number, string>, boolean]>([
  [
    'the other side speaks first',
    { before: [1, 0, 1], speakers: { 0: 'Me', 1: 'Speaker 2' }, after: [0, 1, 0] },
    [1, 0, 1],
    { 0: 'Me', 1: 'Speaker 2' },
    false,
  ],
  [
    'the user has no label, and a third voice is found',
    { before: [1, 0, 1, 1], speakers: { 0: 'Speaker 1', 1: 'Cleo' }, after: [0, 1, 0, 2] },
    [1, 0, 1, 2],
    { 0: 'Speaker 1', 1: 'Cleo', 2: 'Speaker 3' },
    false,
  ],
  [
    'the user only listened',
    { before: [1, 2], speakers: { 0: 'Me', 1: 'Cleo', 2: 'Speaker 3' }, after: [0, 1] },
    [1, 2],
    { 0: 'Me', 1: 'Cleo', 2: 'Speaker 3' },
    false,
  ],
  [
    'the user is thrown together with somebody',
    { before: [1, 0, 1], speakers: { 0: 'Me', 1: 'Cleo' }, after: [0, 0, 0] },
    [1, 1, 1],
    { 0: 'Me', 1: 'Cleo' },
    true,
  ],
  [
    'a name is swallowed',
    { before: [0, 1, 0, 2], speakers: { 0: 'Ana', 1: 'Cleo' }, after: [1, 1, 1, 0], meeting: inPerson },
    [0, 0, 0, 1],
    { 0: 'Ana', 1: 'Speaker 2' },
    true,
  ],
  [
    'a speaker who was added by hand keeps their number',
    { before: [0, 1000], speakers: { 0: 'Ana', 1000: 'Speaker 2' }, after: [0, 1, 2], meeting: inPerson },
    [0, 1000, 2],
    { 0: 'Ana', 2: 'Speaker 3', 1000: 'Speaker 2' },
    false,
  ],
  [
    'the run names one of two, and calls the user by a name',
    {
      before: [1, 0, 2],
      speakers: { 0: 'Me', 1: 'Cleo', 2: 'Speaker 3' },
      after: [0, 1, 2],
      names: { 1: 'Ada', 2: 'Maya' },
    },
    [1, 0, 2],
    { 0: 'Me', 1: 'Cleo', 2: 'Maya' },
    false,
  ],
  [
    'the run gives the names to other voices',
    {
      before: [0, 1],
      speakers: { 0: 'Ana', 1: 'Cleo' },
      after: [0, 1],
      names: { 0: 'Cleo', 1: 'Ana' },
      meeting: inPerson,
    },
    [1, 0],
    { 0: 'Ana', 1: 'Cleo' },
    false,
  ],
  [
    'a reconnect had numbered the others anew',
    {
      before: [0, 1, 2, 1, 0, 3, 4, 3, 4, 3, 0],
      speakers: { 0: 'Me', 1: 'Cleo', 2: 'Speaker 3', 3: 'Speaker 4', 4: 'Speaker 5' },
      after: [2, 0, 1, 0, 2, 0, 1, 0, 1, 0, 2],
    },
    [0, 1, 2, 1, 0, 1, 2, 1, 2, 1, 0],
    { 0: 'Me', 1: 'Cleo', 2: 'Speaker 3' },
    false,
  ],
  [
    'the one who was named after the reconnect',
    {
      before: [0, 1, 2, 1, 2, 0, 3, 4],
      speakers: { 0: 'Me', 1: 'Speaker 2', 2: 'Speaker 3', 3: 'Speaker 4', 4: 'Cleo' },
      after: [0, 1, 2, 1, 2, 0, 1, 2],
    },
    [0, 1, 4, 1, 4, 0, 1, 4],
    { 0: 'Me', 1: 'Speaker 2', 4: 'Cleo' },
    false,
  ],
  [
    'a name goes where most of its lines are, though the voice has more of another',
    { before: [0, 2, 1, 2, 2], speakers: { 0: 'Me', 1: 'Cleo', 2: 'Speaker 3' }, after: [0, 1, 1, 1, 1] },
    [0, 1, 1, 1, 1],
    { 0: 'Me', 1: 'Cleo' },
    false,
  ],
  [
    'there were no lines',
    { before: [], speakers: { 0: 'Me' }, after: [0, 1] },
    [1, 2],
    { 0: 'Me', 1: 'Speaker 2', 2: 'Speaker 3' },
    false,
  ],
])('speakers stay who they were: %s', (_, run, lines, labels, uncertain) => {
  // Uncertain means that the user or a named speaker who had talked is gone. A lost "Speaker 3"
  // doesn't count, nor does a user who only listened.
  expect(carryOver(run)).toEqual({ lines, labels, uncertain })
})

test('contacts follow their speakers, and the words their lines', () => {
  // The word starts with the new run's number 0, which has to change along with its line.
  const word = { word: 'Hi', start: 0, end: 1, speaker: 0 } as TranscriptWord
  const [first, second] = turns(0, 1)
  const { speakers, utterances } = carrySpeakersOver(
    {
      metadata: {
        speakers: [
          { id: 0, label: 'Me', entityId: 'person:self' },
          { id: 1, label: 'Cleo', entityId: 'person:cleo', embedding: [1] },
        ],
      } as MeetingMetadata,
      utterances: turns(1, 0),
    },
    {
      utterances: [{ ...first!, words: [word] }, second!],
      speakers: [
        { id: 0, label: 'Speaker 1', embedding: [2] },
        { id: 1, label: 'Speaker 2' },
      ],
    },
  )
  // Speakers come sorted by id, so the user is first. Cleo keeps her contact but takes the new
  // embedding [2], since the voice is the one just measured.
  expect(speakers).toMatchObject([{ entityId: 'person:self' }, { entityId: 'person:cleo', embedding: [2] }])
  expect(utterances[0]).toMatchObject({ speaker_id: 1, words: [{ speaker: 1 }] })
})
