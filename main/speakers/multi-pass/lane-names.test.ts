/*
 * Tests that names read from differently shaped lanes agree, and that a correction may give its
 * line as text.
 */
import { expect, test } from 'vitest'
import { assignLaneNames } from './lane-names.ts'

const lines = ['0', '1', '2', '0'].map(lane => ({ lane, text: 'words', start: 0, end: 1 }))

test.each([
  [{ '0': { name: 'Maya' }, '1': { name: 'Unknown' }, '2': { name: 'Unknown' } }],
  [{ '0': ' Maya ', '1': null, '2': '' }],
  [{ '0': 'Maya', '1': 'Unknown speaker', '2': 'Unknown speaker' }],
  [{ '0': 'Maya', '1': '不明', '2': '不明' }],
  [[{ lane: 0, name: 'Maya' }]],
])('the lanes %j have one name and two strangers', lanes => {
  expect(assignLaneNames(lines, { lanes }, [])).toEqual(['Maya', 'Speaker 2', 'Speaker 3', 'Maya'])
})

test('a line may be counted in words', () => {
  // Lines count from 0, so '3' is the fourth; Kenji is a known name only through the roster.
  const turnOverrides = [{ index: '3', name: 'Kenji' }]
  expect(assignLaneNames(lines, { turnOverrides }, [{ name: 'Kenji' }])[3]).toBe('Kenji')
})
