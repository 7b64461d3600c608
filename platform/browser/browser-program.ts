import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, delimiter, join } from 'node:path'

/** Older ones lack what the windows are built on. */
const OLDEST_VERSION = 120

const namesOnPath = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
]
const usualPlaces: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: [
    'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Program Files (x86)\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  ],
}

/** Debian starts it through a script that takes longer than our own start. */
const behindWrapper = '/usr/lib/chromium/chromium'

const installCommand: Partial<Record<NodeJS.Platform, string>> = {
  linux: 'sudo apt install chromium',
  darwin: 'brew install --cask chromium',
  win32: 'winget install Google.Chrome',
}

/** The computer's Chromium, Chrome or Edge; TAVRINE_BROWSER names another one. */
export function findBrowser(
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): string | null {
  if (env.TAVRINE_BROWSER) return existsSync(env.TAVRINE_BROWSER) ? env.TAVRINE_BROWSER : null
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  const onPath =
    platform === 'win32' ? [] : namesOnPath.flatMap(name => folders.map(folder => join(folder, name)))
  const places = [...onPath, ...(usualPlaces[platform] ?? [])]
  const found =
    places.find(each => existsSync(each) && !isSnap(each) && !startsSnap(each)) ??
    places.find(each => existsSync(each) && isSnap(each)) ??
    null
  return found === '/usr/bin/chromium' && existsSync(behindWrapper) ? behindWrapper : found
}

/** Ubuntu's Chromium is one: it can't touch the home's hidden folders, and has temporary files of its own. */
const isSnap = (program: string) => realpathSync(program).endsWith('/snap')

/** Ubuntu's package "chromium-browser" holds only a script for the snap, which may be missing. */
const startsSnap = (program: string) =>
  basename(program) === 'chromium-browser' &&
  statSync(program).size < 10_000 &&
  readFileSync(program, 'utf8').includes('/snap/bin/')

/** Where that browser keeps what others keep in `folder`. */
export function browserFolder(program: string, folder: string): string {
  return isSnap(program) ? join(homedir(), 'snap', 'chromium', 'common', folder) : folder
}

export function missingBrowserMessage(platform = process.platform): string {
  const hasSnaps = platform === 'linux' && existsSync('/snap')
  const command = hasSnaps ? 'sudo snap install chromium' : installCommand[platform]
  return `Tavrine needs Chromium, Chrome or Edge to show its windows. Install one with: ${command ?? 'your package manager'}`
}

/** One sentence. Asked only after the browser failed to start, which it doesn't explain. */
export function noWindowMessage(program: string, reason: string): string {
  const screen = process.env.WAYLAND_DISPLAY || process.env.DISPLAY
  if (process.platform === 'linux' && !screen)
    return 'Tavrine needs a desktop: there is no screen here (neither DISPLAY nor WAYLAND_DISPLAY is set).'
  const where = process.platform === 'linux' ? ` on the screen ${screen}` : ''
  return tooOldMessage(program) ?? `No window could be opened${where}: ${reason}`
}

function tooOldMessage(program: string, platform = process.platform): string | null {
  try {
    const text = execFileSync(program, ['--version'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    const major = Number(/(\d+)\./.exec(text)?.[1])
    if (!major || major >= OLDEST_VERSION) return null
    return `Tavrine needs Chromium ${OLDEST_VERSION} or newer and found version ${major}. Update it with: ${installCommand[platform] ?? 'your package manager'}`
  } catch {
    return null
  }
}
