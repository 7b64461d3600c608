import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, symlinkSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'
import { findBrowser } from '../platform/browser/browser-program.ts'

const PACKAGES = '/var/lib/dpkg/status'
const ONLY_DEPENDENCIES = ['recommends', 'suggests', 'conflicts', 'breaks', 'replaces', 'enhances']

const linesOf = (program: string, ...args: string[]) =>
  execFileSync(program, args, { encoding: 'utf8', maxBuffer: 2 ** 28 }).split('\n')

/** PATH may also name files, and folders that are missing or closed to this user. */
function namesIn(place: string): string[] {
  try {
    return readdirSync(place)
  } catch {
    return []
  }
}

/**
 * On Debian, fills the folder with links to the programs that every installation has, those that run.mjs brings, and
 * Node.js. So a test that needs another one fails everywhere, not only where it is missing. Returns the new PATH.
 */
export function linkPrograms(folder: string, env = process.env): string {
  const path = env.PATH ?? ''
  const brought = env.TAVRINE_TEST_PACKAGES?.split(' ')
  if (!brought || !existsSync(PACKAGES) || !existsSync('/usr/bin/apt-cache')) return path
  const installed = readFileSync(PACKAGES, 'utf8')
    .split('\n\n')
    .filter(entry => entry.includes('\nStatus: install ok installed'))
    .map(entry => ({
      name: /^Package: (.+)$/m.exec(entry)?.[1] ?? '',
      architecture: /^Architecture: (.+)$/m.exec(entry)?.[1] ?? '',
      always: entry.includes('\nPriority: required'),
    }))
  const wanted = installed.filter(({ name, always }) => always || brought.includes(name))
  const options = ONLY_DEPENDENCIES.map(kind => `--no-${kind}`)
  const related = linesOf(
    'apt-cache',
    ...['depends', '--recurse', '--installed', ...options],
    ...wanted.map(({ name }) => name),
  )
  const names = new Set(related.map(line => line.split(':')[0]!))
  // a name alone is ambiguous where a package is installed for two architectures
  const needed = installed
    .filter(({ name }) => names.has(name))
    .map(({ name, architecture }) => `${name}:${architecture}`)
  const files = linesOf('dpkg-query', '-L', ...needed).filter(file => /\/(s?bin|games)\/.+/.test(file))
  const allowed = new Set(files.filter(existsSync).map(file => realpathSync(file)))

  mkdirSync(folder)
  const link = (name: string, program: string) => {
    if (!existsSync(join(folder, name))) symlinkSync(program, join(folder, name))
  }
  const browser = findBrowser(env)
  if (browser) link(basename(browser), browser)
  for (const place of path.split(delimiter)) {
    for (const name of namesIn(place)) {
      const program = join(place, name)
      const isNode = ['node', 'npm', 'npx'].includes(name)
      if (existsSync(program) && (isNode || allowed.has(realpathSync(program)))) link(name, program)
    }
  }
  return folder
}
