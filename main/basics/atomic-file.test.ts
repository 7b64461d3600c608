/*
 * Runs the JSON file functions on real files in a temporary folder that is new for each test, so a
 * listing of it shows exactly what that test left. Besides returned values, the tests look at
 * names, modes and raw text on disk.
 */
import { mkdir, mkdtemp, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { isRecord } from '../../common/values.ts'
import { changeJsonFile, readJsonFile, replaceJsonFile } from './atomic-file.ts'

let file: string
beforeEach(async () => {
  file = join(await mkdtemp(join(tmpdir(), 'tavrine-')), 'state.json')
})

test('keeps the file before as a copy and the asked mode after every write', async () => {
  await replaceJsonFile(file, { n: 1 }, { mode: 0o600, backup: true })
  await replaceJsonFile(file, { n: 2 }, { mode: 0o600, backup: true })
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ n: 2 })
  expect(JSON.parse(await readFile(`${file}.bak`, 'utf8'))).toEqual({ n: 1 })
  // Where the system allows it the copy is a hard link to the old file, so it has the mode that
  // file was written with.
  for (const each of [file, `${file}.bak`]) expect((await stat(each)).mode & 0o777).toBe(0o600)
})

test('sets a damaged file aside and goes on with its copy', async () => {
  await replaceJsonFile(file, { n: 1 }, { backup: true })
  await replaceJsonFile(file, { n: 2 }, { backup: true })
  await writeFile(file, '{"n": 2')
  expect(await readJsonFile(file, isRecord)).toEqual({ n: 1 })
  // The first read already put the copy in place, so this one sets nothing aside and one damaged
  // file is counted.
  expect(await readJsonFile(file, isRecord)).toEqual({ n: 1 })
  expect((await readdir(join(file, '..'))).filter(name => name.includes('.corrupt-'))).toHaveLength(1)
})

test('a write that fails leaves the old file and nothing else', async () => {
  await replaceJsonFile(file, { n: 1 })
  // A BigInt has no JSON form, so this fails after the temporary file was opened.
  await expect(replaceJsonFile(file, { n: 1n })).rejects.toThrow('BigInt')
  expect(await readdir(join(file, '..'))).toEqual(['state.json'])
})

test('changes that come at once all count, and a damaged file is kept', async () => {
  await writeFile(file, '{"n": 2')
  const counted = (stored: Record<string, unknown> | null) => ({ n: Number(stored?.n ?? 0) + 1 })
  // The lock runs them in turn: the first gets null, as there is no copy, and writes 1; the others
  // read 1 and 2.
  await Promise.all([1, 2, 3].map(() => changeJsonFile(file, isRecord, counted)))
  expect(await readJsonFile(file, isRecord)).toEqual({ n: 3 })
  const kept = (await readdir(join(file, '..'))).find(name => name.includes('.corrupt-'))
  expect(await readFile(join(file, '..', kept!), 'utf8')).toBe('{"n": 2')
})

test('what can not be read is not replaced', async () => {
  // A folder here makes reading fail with EISDIR, which counts neither as missing nor as damaged.
  await mkdir(file)
  await expect(changeJsonFile(file, isRecord, () => ({ n: 1 }))).rejects.toThrow('EISDIR')
  expect((await stat(file)).isDirectory()).toBe(true)
})
