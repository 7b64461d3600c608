/*
 * Pins down how a roster line splits into name and hint, that blank lines vanish, and that 41
 * lines give 40 entries.
 */
import { expect, test } from 'vitest'
import { parseRoster } from './parse-roster.ts'

test.each([
  ['Kenji — CTO, Japanese', [{ name: 'Kenji', hint: 'CTO, Japanese' }]],
  ['A::B', [{ name: 'A', hint: 'B' }]],
  ['佐藤：エンジニア、日本語', [{ name: '佐藤', hint: 'エンジニア、日本語' }]],
  ['Anne-Marie - sales: west', [{ name: 'Anne-Marie', hint: 'sales: west' }]],
  [' Maya \n\nBob:', [{ name: 'Maya' }, { name: 'Bob:' }]],
  ['A\n'.repeat(41), Array(40).fill({ name: 'A' })],
])('roster %#', (text, entries) => expect(parseRoster(text)).toEqual(entries))
