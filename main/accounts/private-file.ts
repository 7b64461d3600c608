import { closeSync, fchmodSync, openSync, writeFileSync } from 'node:fs'

/**
 * Writes a small file in place that only the user can read, also when it was open to others before. It returns
 * when the text is written, because the process may end right after a sign-in.
 */
export function writePrivateFile(path: string, text: string): void {
  const file = openSync(path, 'w', 0o600)
  try {
    fchmodSync(file, 0o600)
    writeFileSync(file, text)
  } finally {
    closeSync(file)
  }
}
