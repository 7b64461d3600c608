import { existsSync, readdirSync, readFileSync } from 'node:fs'

/** An id as a file or folder name; it can't point anywhere else. */
export const fileId = (id: string): string => id.replace(/[^A-Za-z0-9-]/g, '')

/** The ids of the folder's files with that ending. */
export function idsIn(folder: string, ending: string): string[] {
  const names = existsSync(folder) ? readdirSync(folder) : []
  return names
    .map(name => (name.endsWith(ending) ? name.slice(0, -ending.length) : ''))
    .filter(id => id && id === fileId(id))
}

export function readOrNull(file: string): Buffer | null {
  try {
    return readFileSync(file)
  } catch {
    return null
  }
}
