/*
 * Runs the whole simulation once and demands no problems and at least one killed process.
 */
import { expect, test } from 'vitest'
import { convergenceRun } from './convergence-run.ts'

test('three devices on a bad network end up the same, lose no last edit and leak nothing', async () => {
  const { problems, kills } = await convergenceRun(1, 100)
  expect(problems).toEqual([])
  expect(kills).toBeGreaterThan(0)
}, 240_000)
