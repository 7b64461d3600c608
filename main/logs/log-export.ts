import { readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { DAY_MS } from '../../common/clock.ts'

const KEPT_MS = 7 * DAY_MS

async function joinRecent(folder: string, wanted: RegExp, note = ''): Promise<string> {
  const names = await readdir(folder).catch(() => [])
  let text = ''
  for (const name of names.filter(each => wanted.test(each)).sort()) {
    try {
      const file = join(folder, name)
      if ((await stat(file)).mtimeMs < Date.now() - KEPT_MS) continue
      text += `\n===== ${name}${note} =====\n${await readFile(file, 'utf8')}`
    } catch {
      // one unreadable file must not cost the others
    }
  }
  return text
}

/** Deletes the days that no export would hold. */
export async function removeOldLogs(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const day = /^(?:pellwyn|error)-(\d{4}-\d\d-\d\d)\.(?:log|jsonl)$/.exec(name)?.[1]
    if (day && Date.parse(day) + DAY_MS < Date.now() - KEPT_MS) await rm(join(folder, name), { force: true })
  }
}

/**
 * Saves both logs of the last seven days as one text that a user can send to support. Returns the file, or null when
 * the user cancelled.
 */
export async function exportLogs(
  folders: { logs: string; errorLogs: string },
  choosePath: (proposal: string) => Promise<string | null>,
): Promise<string | null> {
  const daily = await joinRecent(folders.logs, /^pellwyn-.*\.log$/)
  const errors = await joinRecent(folders.errorLogs, /\.jsonl$/, ' (errors)')
  const path = await choosePath(`pellwyn-debug-${new Date().toISOString().slice(0, 10)}.log`)
  if (path) await writeFile(path, daily + errors || '(no logs in the last 7 days)\n')
  return path
}
