/*
 * Follows `StoredEntries` through a read that fails and one that succeeds later. A folder in the
 * file's place makes reading fail while changes are made, and the result must combine both sides.
 */
import { mkdir, mkdtemp, readFile, rename, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { StoredEntries } from './stored-entries.ts'

test('what waits in a file that can not be read at first is not lost', async () => {
  const file = join(await mkdtemp(join(tmpdir(), 'tavrine-')), 'waiting.json')
  await writeFile(`${file}.away`, '{"m1":"private","m2":"private","m3":"private"}')
  await mkdir(file)
  const entries = new StoredEntries(file, stored => (typeof stored === 'string' ? stored : null))
  await expect(entries.read()).rejects.toThrow('EISDIR')
  entries.set('m2', 'team')
  entries.set('m3', 'team')
  entries.set('m3', undefined)
  // `save` reads first, so the failure comes before anything is written.
  await expect(entries.save()).rejects.toThrow('EISDIR')

  await rename(file, `${file}.folder`)
  await rename(`${file}.away`, file)
  // Still before the first successful read: `m2` and `m3` count as changed, so their stored values
  // are passed over, while `m1` comes in.
  entries.set('m4', 'team')
  await entries.save()
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ m1: 'private', m2: 'team', m4: 'team' })
  expect(entries.get('m1')).toBe('private')
})
