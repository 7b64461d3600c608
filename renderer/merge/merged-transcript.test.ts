/*
 * Checks how several transcripts become one: order, time offsets, title, and above all who counts
 * as the same speaker. The part helper builds small meetings with known and unknown speakers, and
 * each test compares the merged result with values worked out by hand.
 */
import { expect, test } from 'vitest'
import type { MeetingMetadata } from '../../common/meeting.ts'
import { buildMergedTranscript, type MergePart } from './merged-transcript.ts'

/**
 * The day sets both the id and the date, so parts can be passed out of order on purpose.
 */
function part(day: number, labels: string[], meta: Partial<MeetingMetadata> = {}): MergePart {
  const speakers = labels.map((label, id) => ({ id, label }))
  // One line per label, then two by speaker 9, who is in no speaker list. Two labels give the ids
  // 0, 1, 9, 9 with starts 0 to 3.
  const utterances = [...speakers.keys(), 9, 9].map((speaker_id, i) => ({
    speaker_id,
    text: 'x',
    start: i,
    end: i + 1,
  }))
  // The last line is marked as not final and must be missing from the merged result.
  return {
    meta: {
      meeting_id: `m${day}`,
      title: 'Plan (Merged)',
      date: `2026-03-0${day}T09:00:00Z`,
      duration_seconds: 1,
      languages_detected: [],
      speakers,
      ...meta,
    },
    utterances: [...utterances, { speaker_id: 0, text: 'unfinished', start: 0, end: 0, is_final: false }],
    audioSeconds: 600.4,
  }
}

test('parts follow each other by date; only the user and equal names become one speaker', () => {
  // The later meeting is passed first. It is also the one held in person, where "Speaker 1" must
  // not be taken for the user.
  const merged = buildMergedTranscript(
    [part(2, ['Speaker 1', 'host', 'Host', 'Myself'], { in_person: true }), part(1, ['Speaker 1', 'Host'])],
    () => 'id',
  )
  // Two parts of 600.4 seconds make 1200.8, rounded to 1201. The old "(Merged)" is replaced, not
  // doubled.
  expect(merged).toMatchObject({
    title: 'Plan (merged)',
    merged_from: ['m1', 'm2'],
    date: '2026-03-01T09:00:00Z',
    duration_seconds: 1201,
  })
  // "host" and "Host" stay two people because names are compared with their case. "Myself" adds no
  // entry, as the user is already listed.
  expect(merged.speakers.map(({ label }) => label)).toEqual([
    'Speaker 1',
    'Host',
    'Speaker 2',
    'Speaker 3',
    'host',
    'Speaker 4',
  ])
  // The first four ids belong to the earlier meeting. Both lines of its speaker 9 share id 2,
  // while speaker 9 of the later meeting becomes 5.
  expect(merged.utterances.map(line => line.speaker_id)).toEqual([0, 1, 2, 2, 3, 4, 1, 0, 5, 5])
  // The later meeting's first line began at 0 and moves by the length of the earlier recording.
  expect(merged.utterances[4]).toMatchObject({ start: 600.4, end: 601.4, words: [] })
})

test('the user is speaker 0 and nobody else, and contacts stay linked and voices recognised', () => {
  const heard = part(1, [])
  heard.meta.speakers = [
    { id: 1, label: 'Bo', entityId: 'person:bo' },
    { id: 2, label: 'Speaker 3', voiceHint: ['Cleo'] },
  ]
  const { speakers } = buildMergedTranscript([heard, part(2, ['Speaker 1'])], () => 'id')
  // The list is in order of first appearance, so the user comes fourth despite having id 0.
  // "Speaker 3" is renumbered to 2 and keeps its voice hint.
  expect(speakers).toEqual([
    { id: 1, label: 'Bo', entityId: 'person:bo' },
    { id: 2, label: 'Speaker 2', voiceHint: ['Cleo'] },
    { id: 3, label: 'Speaker 3' },
    { id: 0, label: 'Speaker 1', entityId: 'person:self' },
    { id: 4, label: 'Speaker 4' },
  ])
})

test('a guest at the own microphone is not the user', () => {
  const parts = [part(1, ['Ken Sato', 'Bo']), part(2, ['Ada']), part(3, ['Speaker 1'])]
  // The first speaker of the first meeting has id 0 there, but a name that isn't the profile's,
  // and so must get a new id.
  const { speakers } = buildMergedTranscript(parts, () => 'id', { name: 'Ada Lovelace' })
  expect(speakers.filter(({ label }) => !label.startsWith('Speaker'))).toEqual([
    { id: 1, label: 'Ken Sato' },
    { id: 2, label: 'Bo' },
    { id: 0, label: 'Ada', entityId: 'person:self' },
  ])
})
