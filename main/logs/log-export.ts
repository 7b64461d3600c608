import { readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { DAY_MS } from '../../common/clock.ts'

const KEPT_MS = 7 * DAY_MS

/** Both logs of the last seven days as one text that a user can send to support. */
async function collectLogs(logFolder: string, errorLogFolder: string, now = Date.now()): Promise<string> {
  const daily = await joinRecent(
    logFolder,
    name => name.startsWith('pellwyn-') && name.endsWith('.log'),
    '',
    now,
  )
  const errors = await joinRecent(errorLogFolder, name => name.endsWith('.jsonl'), ' (errors)', now)
  const text = daily + errors
  return text.trim() ? text : '(no logs in the last 7 days)\n'
}

async function joinRecent(
  folder: string,
  belongs: (name: string) => boolean,
  note: string,
  now: number,
): Promise<string> {
  const names = await readdir(folder).catch(() => [])
  let text = ''
  for (const name of names.filter(belongs).sort()) {
    try {
      const file = join(folder, name)
      if ((await stat(file)).mtimeMs < now - KEPT_MS) continue
      text += `\n===== ${name}${note} =====\n${await readFile(file, 'utf8')}`
    } catch {
      // one unreadable file must not cost the others
    }
  }
  return text
}

/** Returns the saved file, or null when the user cancelled. */
export async function exportLogs(
  folders: { logs: string; errorLogs: string },
  choosePath: (proposal: string) => Promise<string | null>,
): Promise<string | null> {
  const text = await collectLogs(folders.logs, folders.errorLogs)
  const path = await choosePath(`pellwyn-debug-${new Date().toISOString().slice(0, 10)}.log`)
  if (path) await writeFile(path, text)
  return path
}
