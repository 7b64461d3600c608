/*
 * These tests run the vault manager on real files in a test folder, so they check what is on the
 * disk as well as what the calls return. A `restart()` gives a manager without the old one's
 * cache, which forces a read from the file. A `signIn()` changes the active account, and with it
 * the file path and the scope that writes are checked against.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { VaultOp } from '../../common/identity/vault-op.ts'
import { emptyVaultStore, type VaultStore } from '../../common/identity/vault-store.ts'
import { openTestVault } from '../../tests/support/vault.ts'
import { withoutTraces } from './erase-traces.ts'
import type { MemoryBridge } from './ports.ts'

const person = (name: string): VaultOp => ({ op: 'upsertEntity', kind: 'person', name })
const names = ({ entities }: VaultStore) => Object.values(entities).map(({ name }) => name)

test('writes at the same time all reach a private file, and nothing is written before the first', async () => {
  const { vault, restart } = openTestVault()
  // Archiving an unknown entity changes nothing, so the store stays the same object and the save
  // is skipped. That is why no file exists yet.
  await vault.applyEdit([{ op: 'setEntityArchived', entity: 'Nobody', archived: true }])
  expect(existsSync(vault.vaultPath())).toBe(false)
  // The three edits start before any has finished. The lock on the file path makes each one work
  // on the result of the one before; without it, the last write would drop the other two names.
  await Promise.all(['Ben', 'Cy', 'Di'].map(name => vault.applyEdit([person(name)])))
  expect(names(await restart().getStore())).toEqual(['Ben', 'Cy', 'Di'])
  expect(statSync(vault.vaultPath()).mode & 0o777).toBe(0o600)
})

test('a damaged file is set aside and its last copy takes its place', async () => {
  const { vault, restart, userData } = openTestVault()
  await vault.applyEdit([person('Ben')])
  await vault.applyEdit([person('Cy')])
  // Cuts the JSON off in the middle. The backup dates from before the second write, so it holds
  // Ben but not Cy.
  writeFileSync(vault.vaultPath(), '{"entities":')
  expect(names(await restart().getStore())).toEqual(['Ben'])
  expect(readdirSync(userData).filter(name => name.includes('.corrupt-'))).toHaveLength(1)
})

test('the first account takes over and upgrades the store from before accounts', async () => {
  const { vault, userData, signIn } = openTestVault()
  // A version 1 file under the name without an account. Reading it turns the profile name into an
  // entity, and the upgraded store is written at once, hence version 2 on the disk.
  writeFileSync(
    join(userData, 'tavrine-vault.json'),
    JSON.stringify({ ...emptyVaultStore(), version: 1, profile: { name: 'Ada' } }),
  )
  expect(names(await vault.getStore())).toEqual(['Ada'])
  expect(JSON.parse(readFileSync(vault.vaultPath(), 'utf8')).version).toBe(2)
  // The old store went to the first account, so Bob begins with an empty one.
  signIn('bob')
  expect(names(await vault.getStore())).toEqual([])
})

test("nothing of one account reaches another's store", async () => {
  const { vault, signIn, account, userData } = openTestVault()
  const port = vault.identityStoreFor(account.current())
  // The edit takes its scope when it is called, and the sign-in comes before it gets to load
  // anything. The port was bound to the same earlier scope, so it fails too.
  const waiting = vault.applyEdit([person('Ben')])
  signIn('bob')
  await expect(waiting).rejects.toThrow('account-changed')
  await expect(port.applyOps([person('Cy')], 'sync')).rejects.toThrow('account-changed')
  // An id that could lead out of the folder is refused while the file name is built, before
  // anything touches the disk.
  signIn('../escape')
  await expect(vault.applyEdit([person('Di')])).rejects.toThrow('not valid')
  expect(readdirSync(userData)).toEqual([])
})

test('the memory hears only of operations that took effect, and added ones report no change', async () => {
  const { vault } = openTestVault()
  const identityChanged = vi.fn()
  const memory: Partial<MemoryBridge> = {
    ready: () => true,
    applyLegacyMemoryOps: () => [{ op: person('Ben'), line: 'from the database' }],
    identityChanged,
  }
  vault.setMemoryBridge(memory as MemoryBridge)
  const { store, changes } = await vault.applyRouted(
    [
      { op: 'setFact', subject: 'Added', predicate: 'likes', object: 'tea' },
      person('Ben'),
      { op: 'mergeEntities', into: 'Ben', from: 'Ben' },
    ],
    'chat',
  )
  // "Added" is an entity that the split puts in for the fact, not one of the given operations, so
  // it has no line here though the memory hears of it below. Merging Ben into himself takes no
  // effect and shows up in neither.
  expect(changes).toEqual(['Upserted person "Ben"', 'from the database'])
  expect(identityChanged).toHaveBeenCalledWith(store, [person('Added'), person('Ben')])
})

test('a permanent deletion leaves the name in no file and no undo snapshot', async () => {
  const { vault, account, userData } = openTestVault()
  const port = vault.identityStoreFor(account.current())
  const store = await vault.applyEdit([
    person('Zed Quill'),
    person('Ben'),
    { op: 'setAttribute', entity: 'Ben', key: 'org', value: 'Zed Quill' },
    { op: 'markNotSameAs', entity: 'Ben', other: 'Zed Quill' },
  ])
  // Without this snapshot the last check would prove nothing: an undo has to find none, or it
  // would write the deleted name back.
  vault.keepUndoSnapshot(store, account.current())
  await port.applyOps([{ op: 'deleteEntity', entity: 'person:zed-quill' }], 'manual')
  expect((await port.eraseTraces({ id: 'person:zed-quill', names: ['Zed Quill'] })).audit).toHaveLength(1)
  for (const file of readdirSync(userData))
    expect(readFileSync(join(userData, file), 'utf8')).not.toMatch(/quill/i)
  expect(await vault.undoLast()).toBeNull()
})

test.each([
  ['Ann', 'write to ann2@example.com', 0],
  ['Ann', 'Anna called', 1],
  ['マリナ', 'マリナsan called', 0],
  // nothing is left of this name without its honorific
  ['先生', 'Anna called', 1],
])('of %s nothing stays in the history, and of others all: %s', (name, summary, left) => {
  // The operation names only Ben, so the summary alone decides whether the entry stays.
  const entry = { at: '', source: 'manual', summary, op: person('Ben') } as const
  const store = { ...emptyVaultStore(), audit: [entry] }
  expect(withoutTraces(store, { id: 'person:gone', names: [name] }).audit).toHaveLength(left)
})
