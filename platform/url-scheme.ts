import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '../common/values.ts'
import { desktopEntry, execLine } from './desktop-entry.ts'

/** What starts the application, given the entry that is there already; null leaves that entry alone. */
type CommandFor = (entry: string | null) => string[] | null

/**
 * Makes this application the one that opens links of `scheme`. The link comes last in the command. `looks` are more
 * lines of its desktop entry.
 */
export function registerUrlScheme(
  scheme: string,
  name: string,
  commandFor: CommandFor,
  ...looks: string[]
): void {
  try {
    if (process.platform === 'linux') registerOnLinux(scheme, name, commandFor, looks)
    else if (process.platform === 'win32') registerOnWindows(scheme, name, commandFor(null) ?? [])
    else console.warn(`[Platform] ${scheme}: links need the packaged application on this system`)
  } catch (error) {
    console.warn(`[Platform] ${scheme}: links could not be registered:`, messageOf(error))
  }
}

function registerOnLinux(scheme: string, name: string, commandFor: CommandFor, looks: string[]): void {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const id = `${scheme}-links.desktop`
  const file = join(folder, id)
  const present = existsSync(file) ? readFileSync(file, 'utf8') : null
  const command = commandFor(present)
  if (!command) return
  const handles = `MimeType=x-scheme-handler/${scheme};`
  const entry = desktopEntry(name, `${execLine(command)} %u`, ...looks, 'NoDisplay=true', handles)
  const index = join(folder, 'mimeinfo.cache')
  if (present === entry && existsSync(index) && readFileSync(index, 'utf8').includes(id)) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, entry)
  const tell = (error: Error | null) => {
    if (error) console.warn(`[Platform] ${scheme}: links could not be registered: ${error.message}`)
  }
  // desktop portals, which browsers ask, know only what the index names
  execFile('update-desktop-database', [folder], tell)
  execFile('xdg-mime', ['default', id, `x-scheme-handler/${scheme}`], tell)
}

function registerOnWindows(scheme: string, name: string, command: string[]): void {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const run = `${command.map(part => `"${part}"`).join(' ')} "%1"`
  const add = (...args: string[]) => execFile('reg', ['add', ...args, '/f'], () => {})
  add(key, '/ve', '/d', `URL:${name}`)
  add(key, '/v', 'URL Protocol', '/d', '')
  add(`${key}\\shell\\open\\command`, '/ve', '/d', run)
}
