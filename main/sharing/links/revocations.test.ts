/*
 * Runs PendingRevocations on a real temporary folder with a mocked backend, for the cases where
 * its file can't be used or holds a broken entry. Each test gets a folder of its own.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { AccountTracker } from '../../basics/account-scope.ts'
import { PendingRevocations } from './revocations.ts'

/**
 * Has to equal the name the class uses, or the obstacles set up below would lie beside its file.
 */
const FILE = 'pending-share-revocations.json'
let folder: string
const revokeShare = vi.fn(async () => {})

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // The mock is shared by the whole module, so calls from an earlier test would be counted too.
  revokeShare.mockClear()
  folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
})

function revocationsOf(userId: string): PendingRevocations {
  const account = new AccountTracker()
  account.set({ userId, email: null })
  return new PendingRevocations(folder, { revokeShare }, account.current)
}

test('a share goes also when nothing can be written down, but only for its own account', async () => {
  // A folder in the file's place makes writing fail, which leads revokeSoon to its single direct
  // try.
  mkdirSync(join(folder, FILE))
  await revocationsOf('bob').revokeSoon('s1', 'ann')
  expect(revokeShare).not.toHaveBeenCalled()
  await revocationsOf('ann').revokeSoon('s1', 'ann')
  expect(revokeShare).toHaveBeenCalledExactlyOnceWith(expect.anything(), 's1')
})

test('an entry that is none costs no other share', async () => {
  writeFileSync(join(folder, FILE), JSON.stringify([{ shareId: 's1', userId: 'ann' }, { shareId: 2 }]))
  await revocationsOf('bob').enqueueRevocation('s2', 'bob')
  expect(JSON.parse(readFileSync(join(folder, FILE), 'utf8'))).toEqual([
    { shareId: 's1', userId: 'ann' },
    { shareId: 's2', userId: 'bob' },
  ])
})
