/*
 * Checks that the live context names the first speaker "Me" unless the meeting is held in one
 * room, where both keep their labels.
 */
import { expect, test } from 'vitest'
import { useMeetingStore } from '../store/meeting-store.ts'
import { liveMeetingContext } from './live-context.ts'

test.each([
  [false, ['Me', 'Speaker 2']],
  [true, ['Speaker 1', 'Speaker 2']],
])('the own microphone is the user (in one room: %s)', (inPerson, labels) => {
  const speakers = ['Speaker 1', 'Speaker 2'].map((label, id) => ({ id, label }))
  useMeetingStore.setState({ speakers, inPerson })
  expect(liveMeetingContext().speakers.map(({ label }) => label)).toEqual(labels)
})
