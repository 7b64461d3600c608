/*
 * Tests suggestions, renaming, linking and the translated labels on plain data, with no hook or
 * bridge. Most cases share one small vault with a user named Ada Lovelace and three people, two of
 * whom have the same alias, so that one typed name can be clear and another ambiguous.
 */
import { expect, test } from 'vitest'
import { emptyVaultStore, type VaultEntity, type VaultStore } from '../../common/identity/vault-store.ts'
import { labelIn, storedLabel } from '../../common/speakers/speaker-labels.ts'
import { linkSpeaker, renameSpeaker } from './rename-speaker.ts'
import { directoryPeople, matchPeople } from './speaker-directory.ts'

const person = (id: string, name: string, ...aliases: string[]): VaultEntity => ({
  id,
  kind: 'person',
  name,
  aliases,
  attributes: {},
  notes: '',
  meetingIds: [],
  createdAt: '',
  updatedAt: '',
})
/**
 * "Anna" fits two of them and "Danny" only one.
 */
const people = [
  person('person:anna', 'Anna Schmidt', 'Anna'),
  person('person:rossi', 'Anna Rossi', 'Anna'),
  person('person:dan', 'Dan Oduya', 'Danny'),
]
const store: VaultStore = {
  ...emptyVaultStore(),
  profile: { name: 'Ada Lovelace' },
  entities: Object.fromEntries(people.map(each => [each.id, each])),
}

test('suggestions hold the text in a name or an alias, each person once and at most eight', () => {
  // "ANNA" has the same key as "Anna" and comes later, so it is the one left out.
  const known = ['Anna', 'Dan', 'Annabel', 'ANNA'].map(name => ({
    name,
    aliases: name === 'Annabel' ? ['Bel'] : [],
  }))
  // The spaces around the query don't count, and "an" may stand anywhere, as in "Dan".
  expect(matchPeople(known, ' An ').map(({ name }) => name)).toEqual(['Anna', 'Dan', 'Annabel'])
  // "Annabel" matches by name and by alias, yet comes once.
  expect(matchPeople(known, 'bel')).toHaveLength(1)
  // One more than the limit.
  const crowd = Array.from({ length: 9 }, (_, i) => ({ name: `Ann ${i}`, aliases: [] }))
  expect(matchPeople(crowd, '')).toHaveLength(8)
})

test('the directory names the user first and a known voice by its person', () => {
  // A voice with a name only, one that belongs to a person in the vault, and one with a blank name
  // that must not show up.
  const voices = [{ name: 'Wolfgang' }, { name: 'D.', entityId: 'person:dan' }, { name: ' ' }]
  const self = person('person:self', 'Ada Lovelace')
  // The user is in the vault as a person too and must still appear only as "Me".
  const withSelf = { ...store, entities: { ...store.entities, [self.id]: self } }
  expect(directoryPeople(withSelf, voices)[0]).toEqual({ name: 'Me', aliases: ['Ada Lovelace'] })
  expect(directoryPeople(withSelf, voices).map(({ name }) => name)).toEqual([
    'Me',
    'Anna Rossi',
    'Anna Schmidt',
    'Dan Oduya',
    'Wolfgang',
  ])
  expect(directoryPeople(null, []).map(({ name }) => name)).toEqual(['Me'])
})

test('one new name is told apart from everybody else in the room', () => {
  // The user in lower case, a link to be kept, the speaker to be renamed with an old link, an
  // ambiguous name and an untouched label.
  const speakers = [
    { id: 0, label: 'ada lovelace' },
    { id: 1, label: 'Anna', entityId: 'person:rossi' },
    { id: 2, label: 'Speaker 3', entityId: 'person:anna' },
    { id: 3, label: 'Anna' },
    { id: 4, label: 'Speaker 5' },
  ]
  const named = renameSpeaker(speakers, 2, ' Danny ', store)
  // Speaker 2 lost the link to person:anna. The new one to person:dan stands only among the
  // participants below.
  expect(named?.speakers).toEqual([
    { id: 0, label: 'Me' },
    { id: 1, label: 'Anna', entityId: 'person:rossi' },
    { id: 2, label: 'Dan Oduya' },
    { id: 3, label: 'Anna' },
    { id: 4, label: 'Speaker 5' },
  ])
  // Speakers 1 and 3 are both called "Anna". The first is settled by its link, the other stays
  // open between two people.
  expect([...(named?.resolvedParticipants ?? [])]).toEqual([
    [0, { label: 'Me', entityId: null, action: 'self' }],
    [1, { label: 'Anna', entityId: 'person:rossi', action: 'link' }],
    [2, { label: 'Dan Oduya', entityId: 'person:dan', action: 'link' }],
    [3, { label: 'Anna', entityId: null, action: 'ambiguous' }],
    [4, { label: 'Speaker 5', entityId: null, action: 'skip' }],
  ])
})

test('the same name, no name and a speaker who is gone change nothing', () => {
  const speakers = [{ id: 0, label: 'Ann' }]
  // In turn: equal after trimming, empty after trimming, and an id that no speaker has.
  for (const [id, name] of [
    [0, 'Ann '],
    [0, ' '],
    [7, 'Bob'],
  ] as const) {
    expect(renameSpeaker(speakers, id, name, store)).toBeNull()
  }
})

test('a link that the user made stays when somebody else gets a name', () => {
  const meeting = {
    speakers: [
      { id: 0, label: 'Speaker 1' },
      { id: 1, label: 'Speaker 2' },
    ],
    resolvedParticipants: new Map(),
  }
  // Linking keeps the name as given; it is the renaming of the other speaker that turns it into
  // "Me".
  const linked = linkSpeaker(meeting, 0, 'person:self', 'Ada Lovelace')
  const renamed = renameSpeaker(linked.speakers, 1, 'Berta', store)
  expect(renamed?.speakers).toEqual([
    { id: 0, label: 'Me', entityId: 'person:self' },
    { id: 1, label: 'Berta' },
  ])
  expect(renamed?.resolvedParticipants.get(0)).toEqual({
    label: 'Me',
    entityId: 'person:self',
    action: 'self',
  })
})

test('people without a name are named in the language of the screen, and stored as ever', () => {
  // Labels are also translated inside longer text, while a real name stays as it is.
  const labels = ['Me', 'Speaker 2', 'Anna', 'Speaker 2が送る', '- Me: はい']
  expect(labels.map(label => labelIn('ja', label))).toEqual([
    '自分',
    '話者2',
    'Anna',
    '話者2が送る',
    '- 自分: はい',
  ])
  // The way back also takes a space and full-width digits: "話者 １２" is stored as "Speaker 12".
  // "Agent 7" is no such label and stays.
  const typed = ['自分', '話者3', '話者 １２', 'Anna', 'Agent 7']
  expect(typed.map(storedLabel)).toEqual(['Me', 'Speaker 3', 'Speaker 12', 'Anna', 'Agent 7'])
})
