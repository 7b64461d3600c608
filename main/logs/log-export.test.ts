/*
 * Runs the deletion of old logs on a temporary folder of empty files and checks which names
 * remain.
 */
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { removeOldLogs } from './log-export.ts'

test('only logs of days long past are deleted, not what the user saved beside them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'logs-'))
  const today = new Date().toISOString().slice(0, 10)
  const kept = [`pellwyn-${today}.log`, 'pellwyn-debug-2020-01-01.log', 'letter.log']
  for (const name of [...kept, 'pellwyn-2020-01-01.log', 'error-2020-01-01.jsonl'])
    writeFileSync(join(folder, name), '')
  // Every file was written just now, so only the date in a name can mark it as old.
  await removeOldLogs(folder)
  expect(readdirSync(folder).sort()).toEqual(kept.sort())
})
