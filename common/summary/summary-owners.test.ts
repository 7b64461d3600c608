/*
 * Checks that default labels turn into later names after "Owner:" and nowhere else.
 */
import { expect, test } from 'vitest'
import { withNamedOwners } from './summary-owners.ts'

test('owners of tasks are shown by the names that they got later', () => {
  // "$1" must come out literally, not as a replacement pattern.
  const speakers = ['Me', 'Bo $1 Chen', 'Speaker 3', 'Cleo'].map((label, id) => ({ id, label }))
  const summary = `Speaker 2 sends the draft.
- [ ] **Draft** — send it — Owner: Speaker 2 — Due: Friday
- [ ] **Visit** — Owner: Speaker 4, Speaker 3 and Speaker 12`
  // Speaker 3 is still unnamed and nobody has number 12, so both stay.
  expect(withNamedOwners(summary, speakers)).toBe(`Speaker 2 sends the draft.
- [ ] **Draft** — send it — Owner: Bo $1 Chen — Due: Friday
- [ ] **Visit** — Owner: Cleo, Speaker 3 and Speaker 12`)
  expect(withNamedOwners(null, speakers)).toBeNull()
})
