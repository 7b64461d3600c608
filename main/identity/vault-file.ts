import { readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { upgradeVaultStore } from '../../common/identity/apply-vault-op.ts'
import { emptyVaultStore, type VaultStore } from '../../common/identity/vault-store.ts'
import { isRecord } from '../../common/values.ts'
import { checkedAccountId } from '../basics/account-scope.ts'
import { readJsonFile, replaceJsonFile } from '../basics/atomic-file.ts'

/** From the time before accounts. */
export const LEGACY_FILE = 'tavrine-vault.json'

export function vaultFileName(userId: string | null): string {
  return `tavrine-vault-${userId === null ? 'anonymous' : checkedAccountId(userId)}.json`
}

/** A damaged file gives way to its last copy or to a fresh store, which is not written until it changes. */
export async function readVaultFile(path: string, now: string): Promise<VaultStore> {
  let wasDamaged = false
  const stored = await readJsonFile(path, isVaultStore, () => {
    wasDamaged = true
  })
  if (wasDamaged) {
    const outcome = stored ? 'restored the last good copy' : 'starting fresh'
    console.warn(`[Vault] vault file unreadable; ${outcome} (original kept aside)`)
  }
  const store = { ...emptyVaultStore(now), ...stored }
  if (store.version !== 1) return store
  const upgraded = upgradeVaultStore(store)
  await writeVaultFile(path, upgraded)
  return upgraded
}

export function writeVaultFile(path: string, store: VaultStore): Promise<void> {
  return replaceJsonFile(path, store, { mode: 0o600, backup: true })
}

/** Deletes the last copy and the files that were set aside as damaged. */
export async function removeVaultCopies(path: string): Promise<void> {
  const copies = (await readdir(dirname(path))).filter(name => name.startsWith(`${basename(path)}.corrupt-`))
  for (const copy of [...copies, `${basename(path)}.bak`])
    await rm(join(dirname(path), copy), { force: true })
}

function isVaultStore(value: unknown): value is VaultStore {
  return isRecord(value) && isRecord(value.entities)
}
