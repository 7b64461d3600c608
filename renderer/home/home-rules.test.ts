/*
 * Holds the home view's helpers to concrete examples: dates, the split of meetings into today and
 * earlier, filters, search, share links, microphone names and people. Small builders make meetings
 * and entities that carry only what a case is about. Lists of meetings are compared as their ids
 * joined by spaces, so an expectation covers the order as well as the choice.
 */
import { beforeAll, expect, test } from 'vitest'
import type { VaultEntity } from '../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { formatTimeOfDay, formatWeekdayHeading } from '../texts/meeting-dates.ts'
import { formatDateTime, formatShortDate, shownRecord } from '../texts/short-date.ts'
import { setActiveUiLanguage, translateNow } from '../texts/translate.ts'
import { filterByOrigin, searchMeetings, splitTodayAndEarlier } from './meeting-filters.ts'
import { microphoneChoices } from './microphones.ts'
import { personFinder } from './people.ts'
import { parseShareLink } from './share-link.ts'

// The microphone labels below come from `translateNow`, which is given no language, so the English
// expectations need this set first.
beforeAll(() => setActiveUiLanguage('en'))

/**
 * `more` is spread last and so wins over the defaults. The title falls back to the id, which a
 * search then sees too.
 */
const meeting = (id: string, more: Partial<MeetingIndexEntry> = {}): MeetingIndexEntry => ({
  id,
  title: id,
  date: '2026-12-21T09:05:00',
  duration_seconds: 60,
  languages_detected: ['en'],
  speaker_count: 1,
  participants: [],
  folder_path: '',
  ...more,
})
/**
 * An empty list gives '', which is what the search for "zebra" expects.
 */
const ids = (meetings: MeetingIndexEntry[]) => meetings.map(({ id }) => id).join(' ')

test('dates read as people of each language write them', () => {
  // Months count from 0, so 11 is December. The parts are local time, as are the expected texts.
  const morning = new Date(2026, 11, 21, 9, 5)
  expect([formatWeekdayHeading(morning, 'en'), formatWeekdayHeading(morning, 'ja')]).toEqual([
    'Monday, 21 December',
    '12月21日 月曜日',
  ])
  expect([formatTimeOfDay(morning, 'en'), formatTimeOfDay(new Date(2026, 0, 1), 'ja')]).toEqual([
    '09:05',
    '00:00',
  ])
  // The last argument is the day from which the date is seen: within the same year the year is
  // left out, from 2027 the date of 2026 shows it.
  const nextYear = new Date(2027, 0, 1)
  expect([
    formatShortDate(morning, 'en', morning),
    formatShortDate(morning, 'en', nextYear),
    formatShortDate(morning, 'ja', morning),
    formatShortDate(morning, 'ja', nextYear),
    formatShortDate(new Date('soon'), 'en', morning),
  ]).toEqual(['21 Dec', '21 Dec 2026', '12月21日', '2026年12月21日', ''])
  // a month or a year is no day
  expect(['2026-12-21', '2026-12', '2026', 'soon'].map(date => formatShortDate(date, 'en', morning))).toEqual(
    ['21 Dec', 'Dec 2026', '2026', 'soon'],
  )
  expect([formatDateTime(+morning, 'en', morning), formatDateTime(+morning, 'ja', nextYear)]).toEqual([
    '21 Dec, 09:05',
    '2026年12月21日 09:05',
  ])
  expect(shownRecord('From the meeting on 2019-01-05', 'en')).toBe('From the meeting on 5 Jan 2019')
})

test('a meeting is of today by the local calendar; one without a readable date is an earlier one', () => {
  // The times are built from local parts and then written as UTC, so the cases on either side of
  // midnight hold in whatever time zone the test runs.
  const meetings = [
    meeting('late', { date: new Date(2026, 11, 21, 23, 59).toISOString() }),
    meeting('first', { date: new Date(2026, 11, 21, 0, 0).toISOString() }),
    meeting('eve', { date: new Date(2026, 11, 20, 23, 59).toISOString() }),
    meeting('odd', { date: 'soon' }),
  ]
  const { today, earlier } = splitTodayAndEarlier(meetings, new Date(2026, 11, 21, 12))
  expect([ids(today), ids(earlier)]).toEqual(['late first', 'eve odd'])
})

test('only a file that was brought in counts as uploaded', () => {
  const meetings = [
    meeting('own'),
    meeting('file', { origin: 'uploaded' }),
    meeting('merged', { origin: 'merged' }),
  ]
  // 'own' has no origin at all and 'merged' has another one; both count as recorded.
  expect(
    (['all', 'recorded', 'uploaded'] as const).map(filter => ids(filterByOrigin(meetings, filter))),
  ).toEqual(['own file merged', 'own merged', 'file'])
})

// In turn: spaces and capitals don't matter, part of a participant's name is enough, "ja" hits
// both "January" in a title and the language code, and a name in Japanese is found without its
// "さん".
test.each([
  [' BUDGET ', 'a'],
  ['anna', 'b'],
  ['ja', 'a c'],
  ['田中', 'c'],
  ['zebra', ''],
])('a search for "%s" finds "%s"', (query, found) => {
  const meetings = [
    meeting('a', { title: 'Budget in January' }),
    meeting('b', { title: '', participants: ['Me', 'Anna Schmidt'] }),
    meeting('c', { participants: ['田中さん'], languages_detected: ['ja'] }),
  ]
  expect(ids(searchMeetings(meetings, query))).toBe(found)
})

const id = '0b7c1a2e-1111-4222-8333-44445555abcd'
// Capitals and a missing host are accepted. A shortened id is not, nor is a full id without "/m/"
// before it.
test.each([
  [` https://tavrine.example/m/${id.toUpperCase()}#key `, id],
  [`see /m/${id}`, id],
  ['https://tavrine.example/m/0b7c1a2e', undefined],
  [`https://tavrine.example/${id}`, undefined],
  ['budget', undefined],
])('the share link in "%s"', (text, found) => {
  // Only the id is put in lower case. The url stays the whole trimmed text, with its capitals, its
  // "#key" and even the "see" before a link.
  expect(parseShareLink(text)).toEqual(found ? { id: found, url: text.trim() } : null)
})

// Each case lists devices as id and label, then the menu expected. The 'default' device lends its
// name to the first entry and isn't listed again; an empty label becomes the first eight
// characters of the id; without a 'default' device the first entry is still there.
test.each([
  [
    [
      ['default', 'Default - USB Headset'],
      ['3f9a7c21ff', 'USB Headset'],
    ],
    ['System Default (USB Headset)', 'USB Headset'],
  ],
  [
    [
      ['default', 'Default'],
      ['3f9a7c21ff', ''],
    ],
    ['System Default', 'Microphone 3f9a7c21'],
  ],
  [
    [
      ['one', 'One'],
      ['two', 'Two'],
    ],
    ['System Default', 'One', 'Two'],
  ],
] as Array<[Array<[string, string]>, string[]]>)(
  'the microphones %j are offered as %j',
  (devices, labels) => {
    const microphones = devices.map(([deviceId, label]) => ({ deviceId, label }))
    expect(microphoneChoices(microphones, translateNow).map(({ label }) => label)).toEqual(labels)
  },
)

test('a participant leads to the person of that name, unless two have it, and "me" to the user', () => {
  const entity = (id: string, name: string, aliases: string[] = [], kind = 'person') =>
    ({ id, kind, name, aliases }) as VaultEntity
  // The order matters: "Anna" is an alias of the first person and the name of the second, and the
  // first to claim a key keeps it. Only two equal names, as with Sam Cole, cancel each other out.
  // The blank alias is there to show that an empty name still leads nowhere.
  const find = personFinder({
    entities: {
      a: entity('person:anna', 'Anna Schmidt', ['Anna', ' ']),
      b: entity('person:anna-b', 'Anna'),
      c: entity('org:ben', 'Ben', [], 'org'),
      d: entity('person:sam-cole', 'Sam Cole'),
      e: entity('person:sam-cole-2', 'Sam Cole'),
    },
  })
  expect([' anna ', 'ANNA SCHMIDT', 'Ben', 'Sam Cole', '', 'Myself'].map(find)).toEqual([
    'person:anna',
    'person:anna',
    undefined,
    undefined,
    undefined,
    'person:self',
  ])
})
