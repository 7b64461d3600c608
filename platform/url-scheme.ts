import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '../common/values.ts'
import { execLine } from './desktop-entry.ts'

/**
 * Makes this application the one that opens links of `scheme`. `command` starts it, the link comes last. An entry
 * that is there already is replaced only when `mayReplace` says so.
 */
export function registerUrlScheme(
  scheme: string,
  name: string,
  command: string[],
  mayReplace: (entry: string) => boolean,
): void {
  try {
    if (process.platform === 'linux') registerOnLinux(scheme, name, command, mayReplace)
    else if (process.platform === 'win32') registerOnWindows(scheme, name, command)
    else console.warn(`[Platform] ${scheme}: links need the packaged application on this system`)
  } catch (error) {
    console.warn(`[Platform] ${scheme}: links could not be registered:`, messageOf(error))
  }
}

function registerOnLinux(
  scheme: string,
  name: string,
  command: string[],
  mayReplace: (entry: string) => boolean,
): void {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const file = join(folder, `${scheme}-links.desktop`)
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${execLine(command)} %u`,
    'NoDisplay=true',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n')
  const present = existsSync(file) ? readFileSync(file, 'utf8') : null
  if (present === entry || (present !== null && !mayReplace(present))) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, entry)
  execFile('xdg-mime', ['default', `${scheme}-links.desktop`, `x-scheme-handler/${scheme}`], error => {
    if (error) console.warn(`[Platform] ${scheme}: links could not be registered: ${error.message}`)
  })
}

function registerOnWindows(scheme: string, name: string, command: string[]): void {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const run = `${command.map(part => `"${part}"`).join(' ')} "%1"`
  const add = (...args: string[]) => execFile('reg', ['add', ...args, '/f'], () => {})
  add(key, '/ve', '/d', `URL:${name}`)
  add(key, '/v', 'URL Protocol', '/d', '')
  add(`${key}\\shell\\open\\command`, '/ve', '/d', run)
}
