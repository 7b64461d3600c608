/*
 * Checks that dates follow the computer's current time zone and that relative days go by the
 * calendar.
 */
import { expect, test, vi } from 'vitest'
import { formatDateWith } from './date-format.ts'
import { formatRelativeDay } from './relative-day.ts'
import { translateTo } from './translate.ts'

test('times are those of where the computer is now', () => {
  const time = (date: string) =>
    formatDateWith(new Date(date), 'en-GB', { day: 'numeric', hour: 'numeric', minute: 'numeric' })
  vi.stubEnv('TZ', 'Europe/London')
  expect(time('2026-07-01T23:30:00Z')).toBe('2, 00:30')
  // in winter its clocks are as far from UTC as those of London in summer
  vi.stubEnv('TZ', 'Europe/Berlin')
  // Locale and options are the same throughout, so one cached formatter serves both zones; the
  // hour added here and the two added in July must come from each date.
  expect(time('2026-12-01T23:30:00Z')).toBe('2, 00:30')
  expect(time('2026-07-01T23:30:00Z')).toBe('2, 01:30')
  vi.unstubAllEnvs()
})

// 26 December 23:59 is about 33 hours back, yet counts as two days.
test.each([
  ['2026-12-28T08:59', 'Today'],
  ['2026-12-28T23:00', 'Today'],
  ['2026-12-27T16:00', 'Yesterday'],
  ['2026-12-26T23:59', '2 days ago'],
  ['2026-12-22T00:01', '6 days ago'],
  ['2026-12-21T23:59', '21 Dec'],
  ['2026-12-29T01:00', '29 Dec'],
])('on the morning of 28 December, %s was "%s"', (date, label) => {
  const now = new Date('2026-12-28T09:00').getTime()
  expect(formatRelativeDay(date, 'en', (key, params) => translateTo('en', key, params), now)).toBe(label)
})
