/*
 * Pins down, in tables of cases, how a speaker's id, label and link, the meeting's sound source
 * and the names of the user together decide who is the user, who still lacks a name and what the
 * user is called. Speaker 0 is the special one: at the user's own microphone a missing name or a
 * first name is enough, elsewhere it takes a whole name, an alias, a word for "me" or a link. The
 * tables share one user, Alexander Berg, and two builders that differ just in the id they give, 0
 * or 3.
 */
import { expect, test } from 'vitest'
import type { MeetingSpeaker } from '../meeting.ts'
import {
  hasUnnamedSpeakers,
  isGenericSpeakerLabel,
  isOwnLabel,
  isPlaceholderSpeakerLabel,
  isUserSpeaker,
  namedParticipants,
  ownNameIn,
  withUserAsMe,
} from './speaker-labels.ts'

// The generic test must match the whole label and allows at most two words before "speaker", so
// the three in "The other remote speaker 2" fail it. The placeholder test finds "speaker" and a
// digit anywhere.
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
  // Array positions become the ids. "alice " has the same trimmed, lowercased key as "Alice", and
  // the first spelling stays.
  const roster = ['Alice', 'alice ', 'Speaker 2', 'Guest', '', 'Me'].map((label, id) => ({ id, label }))
  expect(namedParticipants(roster)).toEqual(['Alice', 'Me'])
  expect(namedParticipants(undefined)).toEqual([])
})

test('the user needs no name', () => {
  const roster = [{ id: 0, label: 'Speaker 1' }]
  expect(hasUnnamedSpeakers(roster, {})).toBe(false)
  expect(hasUnnamedSpeakers(roster, { in_person: true })).toBe(true)
  // " MYSELF" at id 4 is the user, so speaker 0 turns into a guest whose name is missing.
  expect(hasUnnamedSpeakers([...roster, { id: 4, label: ' MYSELF' }], {})).toBe(true)
  expect(hasUnnamedSpeakers([{ id: 1, label: 'Speaker 2' }], {})).toBe(true)
})

const alexander = { name: 'Alexander Berg', aliases: ['Sasha'] }
const atMicrophone = (label: string, entityId?: string): MeetingSpeaker => ({ id: 0, label, entityId })
const elsewhere = (label: string, entityId?: string): MeetingSpeaker => ({ id: 3, label, entityId })

// "Alex" has at least three letters and begins "alexander", so it passes at id 0; at id 3 this
// prefix rule is never reached. Without a profile name there is no first name to compare, so
// "Anna" at the microphone counts as the user.
test.each<[string, MeetingSpeaker, object, object | undefined, boolean]>([
  ['an unnamed speaker at the microphone', atMicrophone('Speaker 1'), {}, alexander, true],
  ['the first name there', atMicrophone('Alex'), {}, alexander, true],
  ['another first name there', atMicrophone('Anna'), {}, alexander, false],
  ['a name there, while the user has none', atMicrophone('Anna'), {}, undefined, true],
  ['a contact there', atMicrophone('Alex', 'person:alex'), {}, alexander, false],
  ['the first name elsewhere', elsewhere('Alex'), {}, alexander, false],
  ['the whole name elsewhere', elsewhere('alexander berg'), {}, alexander, true],
  ['an alias in one room', atMicrophone('Sasha'), { in_person: true }, alexander, true],
  ['the first voice in one room', atMicrophone('Speaker 1'), { in_person: true }, alexander, false],
  ['the first voice in a file', atMicrophone('Speaker 1'), { origin: 'uploaded' }, alexander, false],
  ['the first voice on a phone', atMicrophone('Alex'), { source: 'mobile' }, alexander, false],
  [
    'the first voice of a shared meeting',
    atMicrophone('Speaker 1'),
    { imported_from_share: 's' },
    alexander,
    false,
  ],
  ['"Me" in a file', elsewhere('自分'), { origin: 'uploaded' }, undefined, true],
  ['a link in a file', elsewhere('Boss', 'person:self'), { origin: 'uploaded' }, undefined, true],
])('whether it is the user: %s', (_, speaker, meeting, own, isUser) => {
  expect(isUserSpeaker(speaker, meeting, own)).toBe(isUser)
})

// Being unnamed at the microphone is a guess that "Me" elsewhere overturns. A matching first name
// is no guess, so ids 0 and 1 both count in the third case.
test.each<[string, string[], object | undefined, number[]]>([
  ['a guest without a name', ['Speaker 1', 'Speaker 2', 'Me'], alexander, [2]],
  ['a guest with a name, while the user has none', ['Anna', '自分'], undefined, [1]],
  ['the first name and the whole one', ['Alex', 'Alexander Berg'], alexander, [0, 1]],
  ['nobody else who is the user', ['Speaker 1', 'Anna'], alexander, [0]],
  ['the user themself', ['Me', 'Speaker 2'], alexander, [0]],
])('at the microphone sat %s', (_, labels, own, users) => {
  const speakers = labels.map((label, id) => ({ id, label }))
  const found = speakers.filter(speaker => isUserSpeaker(speaker, { speakers }, own))
  expect(found.map(({ id }) => id)).toEqual(users)
  // withUserAsMe adds the roster to the meeting itself, so an empty meeting must give the same ids
  // as above.
  const me = withUserAsMe(speakers, {}, own).filter(({ label }) => isOwnLabel(label))
  expect(me.map(({ id }) => id)).toEqual(users)
})

// A typed name wins if it contains a space and its speaker is the sole match for the user. "tom
// weber" equals the lowercased profile name, so the profile's capitals stay.
test.each<[string, string, MeetingSpeaker[], object, string]>([
  ['a guess from an address', 'Tom Office', [atMicrophone('Tom Weber')], {}, 'Tom Weber'],
  ['a first name', 'Anna', [atMicrophone('Anna Schmidt', 'person:self')], {}, 'Anna Schmidt'],
  ['the whole name', 'Tom Weber', [atMicrophone('Tom')], {}, 'Tom Weber'],
  ['capitals', 'Tom Weber', [atMicrophone('tom weber')], {}, 'Tom Weber'],
  ['a name, and nobody was named', 'Tom Weber', [atMicrophone('Speaker 1')], {}, 'Tom Weber'],
  ['a name, and a guest sat there', 'Tom Weber', [atMicrophone('Bo Lind')], {}, 'Tom Weber'],
  ['a name, and a namesake sat there', 'Tom', [atMicrophone('Tom Lind'), elsewhere('Me')], {}, 'Tom'],
  ['a name, in a file', 'Tom', [atMicrophone('Tom Lind', 'person:self')], { origin: 'uploaded' }, 'Tom'],
])('who has %s in the profile', (_, name, speakers, meeting, called) => {
  expect(ownNameIn({ ...meeting, speakers }, name)).toBe(called)
})
