/*
 * Starts a child whose two outputs go to a device that refuses every write as if the disk were
 * full, and expects it to reach its own exit code 7 through a hundred milliseconds of failing
 * prints.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'

test.runIf(existsSync('/dev/full'))('a program outlives a full disk under its output', () => {
  const full = openSync('/dev/full', 'w')
  const program = `
    import { surviveFailedPrints } from ${JSON.stringify(join(import.meta.dirname, 'printing.ts'))}
    surviveFailedPrints()
    setInterval(() => { console.log('a line'); console.error('another') }, 1)
    setTimeout(() => process.exit(7), 100)`
  const args = ['--input-type=module', '--eval', program]
  expect(spawnSync(process.execPath, args, { stdio: ['ignore', full, full] }).status).toBe(7)
})
