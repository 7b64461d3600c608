import { mkdir, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { execLine } from './desktop-entry.ts'

/** Has a Linux desktop run the command at login; null takes that back. Other systems are left alone. */
export async function setLoginItem(name: string, command: string[] | null, env = process.env): Promise<void> {
  if (process.platform !== 'linux') return
  const file = join(
    env.XDG_CONFIG_HOME || join(homedir(), '.config'),
    'autostart',
    `${name.toLowerCase()}.desktop`,
  )
  if (!command) return rm(file, { force: true })
  await mkdir(dirname(file), { recursive: true })
  await writeFile(
    file,
    `[Desktop Entry]\nType=Application\nName=${name}\nExec=${execLine(command)}\nTerminal=false\n`,
  )
}
