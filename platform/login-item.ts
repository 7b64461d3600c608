import { mkdir, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'

/** An argument of a desktop entry is quoted, and then escaped once more as a value. */
const quoted = (argument: string) =>
  `"${argument.replace(/["`$\\]/g, '\\$&')}"`.replaceAll('\\', '\\\\').replaceAll('%', '%%')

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
    `[Desktop Entry]\nType=Application\nName=${name}\nExec=${command.map(quoted).join(' ')}\nTerminal=false\n`,
  )
}
