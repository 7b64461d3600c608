/*
 * Checks what remains of a meeting when it ends: its lines, its speakers and its title. The helper
 * line() builds utterances with only the fields that these functions read, hence the cast.
 */
import { expect, test } from 'vitest'
import type { Utterance } from '../../common/meeting.ts'
import { finishedMetadata, linesToKeep, speakersToKeep } from './finished-meeting.ts'

const line = (id: string, start: number, text: string, is_final = true, speaker_id = 0) =>
  ({ id, start, text, is_final, speaker_id }) as Utterance

// "c" is blank. The unfinished "a" has a final line of the same id, and "d" one with the same
// start and text. Only "e" is new, so it turns final and sorts in at 3 s, between 0 and 4.
test('what was still being said is kept, unless a final line has it', () => {
  const kept = linesToKeep([
    line('a', 4, 'Second.'),
    line('b', 0, 'First.'),
    line('c', 2, '  '),
    line('a', 4, 'Seco', false),
    line('d', 4, 'Second.', false),
    line('e', 3, 'And then we', false),
  ])
  expect(kept.map(({ id, is_final }) => [id, is_final])).toEqual([
    ['b', true],
    ['e', true],
    ['a', true],
  ])
})

test('speakers without a line go, but a meeting without words keeps them all', () => {
  const speakers = [0, 1].map(id => ({ id, label: `Speaker ${id + 1}` }))
  expect(speakersToKeep(speakers, [line('a', 0, 'x', true, 1)])).toEqual([speakers[1]])
  expect(speakersToKeep(speakers, [])).toEqual(speakers)
})

// The rows go down the fallbacks: a trimmed headline, the first six of seven words, then the fixed
// title when there are no lines.
test.each([
  [' The plan ', 'one two', 'The plan'],
  [' ', 'One two three four five six seven', 'One two three four five six'],
  [null, null, 'Untitled Meeting'],
])('with the headline %j and the words %j a meeting is called %j', (liveHeadline, text, title) => {
  const metadata = finishedMetadata({
    meetingId: 'm',
    startTime: new Date(0),
    elapsedSeconds: 61,
    languagesDetected: new Set(),
    expectedSpeakers: 2,
    inPerson: false,
    liveHeadline,
    lines: text === null ? [] : [line('a', 0, text)],
    speakers: [],
    videoSeconds: null,
  })
  expect(metadata).toMatchObject({ title, title_source: 'auto', languages_detected: ['en'] })
  expect(metadata).not.toHaveProperty('video_duration_seconds')
})
