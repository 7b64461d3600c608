import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { AccountTracker } from '../../basics/account-scope.ts'
import { PendingRevocations } from './revocations.ts'

test('a share goes also when nothing can be written down', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
  mkdirSync(join(folder, 'pending-share-revocations.json'))
  const revokeShare = vi.fn(async () => {})
  const revocations = new PendingRevocations(folder, { revokeShare }, new AccountTracker().current)
  await revocations.revokeSoon('s1', 'ann')
  expect(revokeShare).toHaveBeenCalledExactlyOnceWith(expect.anything(), 's1')
})
