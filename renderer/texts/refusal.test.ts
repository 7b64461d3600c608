/*
 * Checks which failures give the user a reason, and that the sentence on what didn't work comes
 * first either way. A known code wins over the message, and a message that looks like a code
 * counts as none.
 */
import { expect, test } from 'vitest'
import { failureReason, refusalText } from './refusal.ts'

test.each([
  [{ code: 'llm_no_credit', error: 'LLM API error (402): {}' }, /no credit left/],
  [{ code: 'unexpected', error: 'Share upload failed (500): {"error":"x"}' }, /^$/],
  [{ error: 'item-not-found' }, /^$/],
  [{ error: 'Meeting not found.' }, /^Meeting not found\.$/],
  [{}, /^$/],
])('%j is told as %s', (failure, told) => {
  expect(failureReason(failure)).toMatch(told)
  expect(refusalText('failures.save', { success: false, ...failure })).toMatch(/^Could not save the change\./)
})
