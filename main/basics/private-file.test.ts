/*
 * Checks mode, content and leftovers after one write that works and one that fails.
 */
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePrivateFile } from './private-file.ts'

test('a file that was open to others becomes private, and a failed write leaves it whole', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
  const file = join(folder, 'session')
  writeFileSync(file, 'old', { mode: 0o644 })
  writePrivateFile(file, 'new')
  // The mode comes with the new file that was renamed into place.
  expect(statSync(file).mode & 0o777).toBe(0o600)
  // A symbol can't be written, so the rename is never reached.
  expect(() => writePrivateFile(file, Symbol('no text') as never)).toThrow()
  expect([readFileSync(file, 'utf8'), readdirSync(folder)]).toEqual(['new', ['session']])
})
