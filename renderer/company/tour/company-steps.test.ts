/*
 * Pins the tour's length: 10 steps for a plain member, 11 with oversee, 13 with admin too.
 */
import { expect, test } from 'vitest'
import { companyStepsFor } from './company-steps.ts'

test('the company tour leaves out what the member may not use', () => {
  const length = (oversee: boolean, admin: boolean) => companyStepsFor({ oversee, admin }).length
  expect([length(false, false), length(true, false), length(true, true)]).toEqual([10, 11, 13])
})
