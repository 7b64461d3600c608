/*
 * Tests where the tour card lands and when the tours still appear, with page storage and the
 * bridge replaced by global stubs.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { placeTourCard } from './placement.ts'
import { isCompanyTourDue, isDictationTourDone, recordCompanyTourEnd } from './progress.ts'

// Otherwise one test's storage and launch would leak into the next.
afterEach(() => vi.unstubAllGlobals())

function stubStorage(items: Record<string, string>) {
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => items[key] ?? null,
    // Writes change the given object, so a test can go through several launches with the same
    // storage.
    setItem: (key: string, value: string) => Object.assign(items, { [key]: value }),
  })
}

// In the third case the right side would need 1100 + 100 + 14 + 300 + 12 = 1526 of 1200, so the
// card goes below, pulled left to 1200 - 300 - 12 = 888.
test.each([
  [
    { left: 10, top: 300 },
    { left: 124, top: 220, side: 'right' },
  ],
  [
    { left: 10, top: 0 },
    { left: 124, top: 12, side: 'right' },
  ],
  [
    { left: 1100, top: 100 },
    { left: 888, top: 154, side: 'below' },
  ],
  [
    { left: 600, top: 740 },
    { left: 600, top: 526, side: 'above' },
  ],
])('the card of a frame at %o', (at, place) => {
  const frame = { ...at, width: 100, height: 40 }
  expect(placeTourCard(frame, { width: 300, height: 200 }, { width: 1200, height: 800 })).toEqual(place)
})

test('a skip holds for this launch, and three hold for good', () => {
  // Broken JSON must count as no progress, not throw.
  stubStorage({ 'tavrine.tour.enterprise.v1': '[broken' })
  for (let launch = 0; launch < 3; launch++) {
    vi.stubGlobal('pellwyn', { launchId: `${launch}` })
    expect(isCompanyTourDue('ann')).toBe(true)
    recordCompanyTourEnd('ann', 'skipped')
    expect(isCompanyTourDue('bob')).toBe(false)
  }
  vi.stubGlobal('pellwyn', { launchId: '3' })
  // The new launch frees bob, while ann has used up her three skips.
  expect([isCompanyTourDue('ann'), isCompanyTourDue('bob')]).toEqual([false, true])
  recordCompanyTourEnd('bob', 'done')
  expect([isCompanyTourDue('ann'), isCompanyTourDue('bob')]).toEqual([false, false])
})

test('without storage the dictation tour stays away', () => {
  vi.stubGlobal('localStorage', undefined)
  expect(isDictationTourDone()).toBe(true)
})
