/*
 * Writes damaged JSON into a temporary folder and checks what the chat and notes readers still
 * give back.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { readChat, readNotes } from './side-files.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Each call overwrites the same file, so one content has to be read before the next is written.
 */
function fileOf(content: object): string {
  const path = join(folder, 'file.json')
  writeFileSync(path, JSON.stringify(content))
  return path
}

test('a malformed message costs only itself, and malformed notes read as none', async () => {
  const asked = { role: 'user', content: 'Who?' }
  // Only `asked` gets through: null is no record, the next has no content, and the last has a
  // lookup without a list of sources.
  const messages = [null, asked, { role: 'assistant' }, { role: 'assistant', content: 'Ada', lookup: {} }]
  expect(await readChat(fileOf({ messages }))).toEqual([asked])
  expect(await readNotes(fileOf({ version: 1, sections: [{ id: 'a', title: 'Price' }] }))).toBeNull()
})
