/*
 * Runs DeletedAccounts on real temporary folders and compares what is left on disk afterwards. One
 * test goes through the normal course, in which remove notes the id and a later finish clears what
 * was written in between. The other blocks the note file, so that remove has to manage with the id
 * it was given.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { DeletedAccounts } from './deleted-accounts.ts'

test('the files of a deleted account go, also those that were written late; all others stay', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'deleted-'))
  const [ann, ben] = ['2f1c9a34-7b1e-4f0e-9d59-000000000001', '2f1c9a34-7b1e-4f0e-9d59-000000000002']
  const write = (...names: string[]) => {
    for (const name of names) {
      mkdirSync(dirname(join(folder, name)), { recursive: true })
      writeFileSync(join(folder, name), '')
    }
  }
  const filesOf = (id: string) => [
    `mk-${id}.bin`,
    `mk-${id}.bin.mismatch-1`,
    `memory-${id}.sqlite-wal`,
    `dictation/${id}/history.db`,
    `memory-backups/2026/memory-${id}.sqlite`,
  ]
  write(...filesOf(ann), ...filesOf(ben), 'Tavrine/meeting/transcript.json')
  // Only paths with a dot or "sqlite" count, so bare folders such as "dictation", which stay
  // behind, don't disturb the comparison.
  const names = () =>
    readdirSync(folder, { recursive: true })
      .map(String)
      .filter(name => /\.|sqlite/.test(name))
      .sort()
  const deleted = new DeletedAccounts(folder)
  await deleted.remove(ann)
  write(`meetings-index-${ann}.json`)
  // A new instance stands for the next start: it learns the id from the note file alone, and
  // deletes that file at the end.
  await new DeletedAccounts(folder).finish()
  expect(names()).toEqual([...filesOf(ben), 'Tavrine/meeting/transcript.json'].sort())
})

test('they go also when nothing more can be noted', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'deleted-'))
  const ann = '2f1c9a34-7b1e-4f0e-9d59-000000000001'
  // A folder in the note file's place makes noting fail. It stays, because its name holds no
  // account id.
  mkdirSync(join(folder, 'deleted-accounts.json'))
  writeFileSync(join(folder, `mk-${ann}.bin`), '')
  await new DeletedAccounts(folder).remove(ann)
  expect(readdirSync(folder)).toEqual(['deleted-accounts.json'])
})
