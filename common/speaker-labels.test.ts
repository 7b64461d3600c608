/*
 * Pins down which labels count as names, and what follows for listing a meeting and for asking
 * whether somebody is still unnamed. The generic test must match the whole label, while the
 * placeholder test also finds a numbered speaker inside a longer one.
 */
import { expect, test } from 'vitest'
import {
  hasUnnamedSpeakers,
  isGenericSpeakerLabel,
  isPlaceholderSpeakerLabel,
  namedParticipants,
} from './speaker-labels.ts'

// At most two words may precede "speaker 2" in a generic label, so "The other remote" is one too
// many.
test.each([
  // label, generic, placeholder
  ['', true, true],
  ['  ', true, true],
  ['Speaker 2', true, true],
  ['speaker12', true, true],
  ['Remote speaker 2', true, true],
  ['St. Remote Speaker 2', true, true],
  ['The other remote speaker 2', false, true],
  ['Speaker 2 (left early)', false, true],
  ['GUEST', true, true],
  ['Unknown', true, true],
  ['Speakerman', false, false],
  ['Me', false, false],
  ['話者', false, false],
])('%j: generic %s, placeholder %s', (label, generic, placeholder) => {
  expect(isGenericSpeakerLabel(label)).toBe(generic)
  expect(isPlaceholderSpeakerLabel(label)).toBe(placeholder)
})

test('a meeting is listed with each name once', () => {
  // Both spellings of Alice share a lower-case key, and the first one stays.
  const roster = ['Alice', 'alice ', 'Speaker 2', 'Guest', '', 'Me'].map((label, id) => ({ id, label }))
  expect(namedParticipants(roster)).toEqual(['Alice', 'Me'])
  expect(namedParticipants(undefined)).toEqual([])
})

// Id 0 is the user despite a generic label; id 4 is by its label, trimmed and in any case.
test('the user needs no name', () => {
  expect(
    hasUnnamedSpeakers([
      { id: 0, label: 'Speaker 1' },
      { id: 4, label: ' MYSELF' },
    ]),
  ).toBe(false)
  expect(hasUnnamedSpeakers([{ id: 1, label: 'Speaker 2' }])).toBe(true)
})
