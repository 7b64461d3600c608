/*
 * Checks the rules by which sync picks, compares, batches and retries, without a session, a disk
 * or a network. Inputs are literal tables, and the expected results are exact. Several cases sit
 * right at a limit, so a changed threshold shows up here.
 */
import { expect, test } from 'vitest'
import { backoffDelay } from '../backoff.ts'
import { decideMediaTransfer } from '../media/transfer-rules.ts'
import { comparePart, EARLIER, withChanges } from './part-versions.ts'
import { rowsToFetch } from './pull-rules.ts'
import { batchIdsByDuration } from './rows.ts'

// Two hours fill a batch, and one second more starts the next. Sixty-second meetings stop at ten,
// and five of unknown length leave no room for even one second.
test.each([
  [
    [3600, 3600, 1],
    [2, 1],
  ],
  [
    [0, 7200, 0],
    [1, 1, 1],
  ],
  [Array(12).fill(60), [10, 2]],
  [
    [null, -1, undefined, Number.NaN, 0, 1],
    [5, 1],
  ],
])('meetings of %j seconds are fetched in batches of %j', (seconds, sizes) => {
  const durations = new Map(seconds.map((each, i) => [String(i), each]))
  expect(batchIdsByDuration([...durations.keys()], durations).map(batch => batch.length)).toEqual(sizes)
})

test.each([
  ['made on it', [5, 1], [9, 5, 1], 'remote', false],
  ['known only as one of the earlier ones', [5], [9, 7, EARLIER], 'remote', false],
  // whose writer never heard whether its first version was stored
  ['older than all that the other one names', [5, 1], [9, 7], 'remote', true],
  ['later', [9, 1], [7, 1], 'local', true],
])('of two versions, the local one being %s', (_, local, remote, winner, isConflict) => {
  // The local version counts as sent by default. In the second case 5 isn't listed, but the list
  // ends in EARLIER and 5 is below 7, so it counts as known.
  expect(comparePart(local, remote)).toMatchObject({ winner, isConflict })
})

test('a long history is cut to one that says so', () => {
  let versions = { '*': [1] }
  for (let time = 2; time < 50; time++) versions = withChanges(versions, { '*': time }) as typeof versions
  // The list now holds 49 down to 21 and then EARLIER, so 3 is covered although it was cut.
  expect(comparePart([3], versions['*'])).toMatchObject({ winner: 'remote', isConflict: false })
})

test('times are compared as instants, however the database spells them', () => {
  const at = '2026-01-01T00:00:00.000Z'
  const rows = Object.entries({
    same: '2026-01-01T00:00:00+00:00',
    later: '2026-01-01T00:00:00.001+00:00',
    invalid: 'soon',
    checkedGhost: '2026-01-01T00:00:00+00:00',
    olderGhost: '2025-01-01',
    elsewhere: at,
  }).map(([id, updated_at]) => ({ id, updated_at }))
  // Leaves out the last row, which thus has no local meeting and must be fetched.
  const syncedAt = new Map(rows.slice(0, -1).map(({ id }) => [id, at]))
  const ghosts = new Map([
    ['checkedGhost', at],
    ['olderGhost', undefined],
  ])
  expect(rowsToFetch(rows, { syncedAt, ghosts })).toEqual(['later', 'olderGhost', 'elsewhere'])
})

// A cloud copy of twice the size is downloaded, one byte less isn't. Eleven times isn't enough
// either when the files are small.
test.each([
  ['audio', 'url', 1_500_000, 3_000_000, 'download'],
  ['audio', 'url', 1_500_000, 2_999_999, null],
  ['audio', 'url', 100_000, 1_100_000, null],
  ['audio', null, 1, null, 'upload'],
  ['video', null, 1, null, null],
] as const)('%s at %s with %d bytes here and %s there: %s', (kind, url, local, cloud, transfer) => {
  expect(decideMediaTransfer(kind, url, local, cloud)).toBe(transfer)
})

test('the backoff doubles up to ten minutes', () => {
  expect([0, 1, 4, 5, 2000].map(failures => backoffDelay(failures))).toEqual([
    25_000, 50_000, 400_000, 600_000, 600_000,
  ])
})
