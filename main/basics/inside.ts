import { realpath } from 'node:fs/promises'
import { sep } from 'node:path'

/** Whether a real path lies in one of the folders, wherever links on their way may lead. */
export async function isInside(realFile: string, folders: readonly string[]): Promise<boolean> {
  for (const folder of folders) {
    const root = folder && (await realpath(folder).catch(() => null))
    if (root && (realFile === root || realFile.startsWith(root + sep))) return true
  }
  return false
}
