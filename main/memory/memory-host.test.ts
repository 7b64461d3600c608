/*
 * Checks how MemoryHost reports a database that won't open, using real files in a temporary
 * folder. openHost wires a host with stubbed services and one signed-in account; since start()
 * isn't called, the first ask() is what opens the memory.
 */
import { mkdirSync, mkdtempSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { VaultManager } from '../identity/vault-manager.ts'
import { MemoryHost } from './memory-host.ts'

function openHost() {
  for (const name of ['log', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  const home = mkdtempSync(join(tmpdir(), 'tavrine-'))
  const userData = join(home, 'profile')
  const scope = { userId: 'anna', email: null, signal: new AbortController().signal }
  const host = new MemoryHost({
    userData,
    vault: new VaultManager({ userData, account: () => scope }),
    meetings: { list: async () => [], get: async () => null },
    llm: {} as never,
    push: () => {},
    isRecording: () => false,
    uiLanguage: () => 'en',
    createSync: null,
  })
  // The host closes before its folder is removed, as Windows refuses to delete a file that is
  // still open.
  onTestFinished(() => {
    host.close()
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  })
  host.followAccount(scope)
  return { host, userData, ask: () => host.guardedMemoryCall(() => 'opened') }
}

test('a memory that can not be opened for a while opens later, without a restart', async () => {
  const { userData, ask } = openHost()
  // A folder in the database's place makes SQLite fail to open it, which counts as a passing
  // failure.
  const inTheWay = join(userData, 'memory-anna.sqlite')
  mkdirSync(inTheWay, { recursive: true })
  await expect(ask()).rejects.toMatchObject({ code: 'folder_refused' })
  rmdirSync(inTheWay)
  // The host allows a new attempt 2 seconds after the failure; until then ask() keeps rejecting
  // and poll tries again.
  await expect.poll(ask, { timeout: 5000, interval: 200 }).toBe('opened')
})

test('a damaged memory is left as it is, and the user hears where it is', async () => {
  const { userData, ask } = openHost()
  mkdirSync(userData)
  // Long enough to fill SQLite's 100-byte header with the wrong content, which is no passing
  // failure.
  writeFileSync(
    join(userData, 'memory-anna.sqlite'),
    'no database at all, but long enough to be read as one'.repeat(99),
  )
  await expect(ask()).rejects.toMatchObject({
    code: 'open_failed',
    message: expect.stringContaining('memory-anna.sqlite'),
  })
})
