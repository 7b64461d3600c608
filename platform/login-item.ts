import { existsSync, readFileSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { desktopEntry, execLine } from './desktop-entry.ts'

function itemFile(id: string, env = process.env): string {
  return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart', `${id}.desktop`)
}

/** The item as it stands there, or null. */
export function readLoginItem(id: string): string | null {
  const file = itemFile(id)
  return process.platform === 'linux' && existsSync(file) ? readFileSync(file, 'utf8') : null
}

/** Has a Linux desktop run the command at login; null takes that back. Other systems are left alone. */
export async function setLoginItem(id: string, name: string, command: string[] | null): Promise<void> {
  if (process.platform !== 'linux') return
  const file = itemFile(id)
  if (!command) return rm(file, { force: true })
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, desktopEntry(name, execLine(command), 'Terminal=false'))
}
