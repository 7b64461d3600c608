import { mkdtemp, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { isRecord } from '../../common/values.ts'
import { readJsonFile, replaceJsonFile } from './atomic-file.ts'

let file: string
beforeEach(async () => {
  file = join(await mkdtemp(join(tmpdir(), 'tavrine-')), 'state.json')
})

test('keeps the file before as a copy and the asked mode after every write', async () => {
  await replaceJsonFile(file, { n: 1 }, { mode: 0o600 })
  await replaceJsonFile(file, { n: 2 }, { mode: 0o600 })
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ n: 2 })
  expect(JSON.parse(await readFile(`${file}.bak`, 'utf8'))).toEqual({ n: 1 })
  for (const each of [file, `${file}.bak`]) expect((await stat(each)).mode & 0o777).toBe(0o600)
})

test('sets a damaged file aside and goes on with its copy', async () => {
  await replaceJsonFile(file, { n: 1 })
  await replaceJsonFile(file, { n: 2 })
  await writeFile(file, '{"n": 2')
  expect(await readJsonFile(file, isRecord)).toEqual({ n: 1 })
  expect(await readJsonFile(file, isRecord)).toEqual({ n: 1 })
  expect((await readdir(join(file, '..'))).filter(name => name.includes('.corrupt-'))).toHaveLength(1)
})

test('a write that fails leaves the old file and nothing else', async () => {
  await replaceJsonFile(file, { n: 1 })
  const circular: Record<string, unknown> = {}
  circular.self = circular
  await expect(async () => replaceJsonFile(file, circular)).rejects.toThrow()
  expect(await readdir(join(file, '..'))).toEqual(['state.json'])
})
