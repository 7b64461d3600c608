import { expect, test, vi } from 'vitest'
import { formatDateWith } from './date-format.ts'

test('times are those of where the computer is now', () => {
  const time = (date: string) =>
    formatDateWith(new Date(date), 'en-GB', { day: 'numeric', hour: 'numeric', minute: 'numeric' })
  vi.stubEnv('TZ', 'Europe/London')
  expect(time('2026-07-01T23:30:00Z')).toBe('2, 00:30')
  // in winter its clocks are as far from UTC as those of London in summer
  vi.stubEnv('TZ', 'Europe/Berlin')
  expect(time('2026-12-01T23:30:00Z')).toBe('2, 00:30')
  expect(time('2026-07-01T23:30:00Z')).toBe('2, 01:30')
  vi.unstubAllEnvs()
})
