import { chmod, copyFile, mkdir, readdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { exists } from '../../library/meeting-folder.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'

const BACKUPS = 'memory-backups'

/** A copy of the memory as it was before any other device could change it. */
export async function backUpMemory(
  userData: string,
  userId: string,
  db: MemoryDb,
  identityFile: string | null,
): Promise<void> {
  const folder = join(userData, BACKUPS, `${new Date().toISOString().replace(/[:.]/g, '-')}-before-sync`)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  try {
    const copy = join(folder, `memory-${userId}.sqlite`)
    db.run('VACUUM INTO ?', copy)
    await chmod(copy, 0o600)
    if (identityFile && (await exists(identityFile)))
      await copyFile(identityFile, join(folder, basename(identityFile)))
  } catch (error) {
    // every cycle tries again, and would leave a folder each time
    await rm(folder, { recursive: true, force: true })
    throw error
  }
}

export async function removeMemoryBackups(userData: string, userId: string): Promise<void> {
  for (const name of await readdir(join(userData, BACKUPS)).catch(() => [])) {
    const folder = join(userData, BACKUPS, name)
    if (await exists(join(folder, `memory-${userId}.sqlite`))) await rm(folder, { recursive: true })
  }
}
