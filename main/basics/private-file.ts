import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { temporaryName } from './atomic-file.ts'

/**
 * Replaces a small file by one that only the user can read; when that fails, it stays as it was. It returns when the
 * text is written, because the process may end right after a sign-in.
 */
export function writePrivateFile(path: string, text: string): void {
  const temporary = temporaryName(path)
  try {
    writeFileSync(temporary, text, { mode: 0o600 })
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** The JSON in such a file; undefined when there is none that can be read. */
export function readPrivateJson(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    return undefined
  }
}
