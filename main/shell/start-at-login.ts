import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { PRODUCT_NAME } from '../../common/product.ts'
import { commandIn } from '../../platform/desktop-entry.ts'
import { readLoginItem, setLoginItem } from '../../platform/login-item.ts'
import { registerUrlScheme } from '../../platform/url-scheme.ts'
import { root } from '../basics/build.ts'

/** A test's profile is gone soon, and must leave nothing on the desktop. */
const isTest = Boolean(process.env.PELLWYN_USERDATA_DIR) && process.argv.includes('--control')

const pathIn = (entry: string, name: string) =>
  commandIn(entry)
    .find(argument => argument.startsWith(`${name}=`))
    ?.slice(name.length + 1)

/**
 * How the desktop starts this same application: with the profile and the hosts of this start, and never with a key.
 * A start that says nothing of hosts leaves those of `earlier`, the desktop's present entry: it may be a mere trial.
 */
export function startCommand(earlier: string | null, env = process.env): string[] {
  const profile = env.PELLWYN_USERDATA_DIR && resolve(env.PELLWYN_USERDATA_DIR)
  const isOurs = earlier !== null && (pathIn(earlier, 'PELLWYN_USERDATA_DIR') ?? '') === (profile ?? '')
  const kept = isOurs && pathIn(earlier, 'TAVRINE_HOSTS')
  const hosts = env.TAVRINE_HOSTS ?? (kept && existsSync(kept) ? kept : '')
  const paths = [
    ...(hosts ? [`TAVRINE_HOSTS=${resolve(hosts)}`] : []),
    ...(profile ? [`PELLWYN_USERDATA_DIR=${profile}`] : []),
  ]
  const setPaths = paths.length && process.platform !== 'win32' ? ['env', ...paths] : []
  return [...setPaths, process.execPath, join(root, 'scripts', 'run.mjs'), 'start']
}

/** Each profile has an item of its own, so that a trial doesn't change what the real one starts. */
function itemName(profile = process.env.PELLWYN_USERDATA_DIR): string {
  const id = profile && createHash('sha256').update(resolve(profile)).digest('hex').slice(0, 8)
  return [PRODUCT_NAME.toLowerCase(), id].filter(Boolean).join('-')
}

export async function startAtLogin(on: boolean): Promise<void> {
  if (isTest) return
  const command = on ? [...startCommand(readLoginItem(itemName())), '--background'] : null
  await setLoginItem(itemName(), PRODUCT_NAME, command)
}

/** The hosts may be others than last time, and the application may have moved. */
export async function renewLoginItem(): Promise<void> {
  if (readLoginItem(itemName()) !== null) await startAtLogin(true)
}

/** By these, a desktop with Wayland knows our windows: it calls them after the path at which they open. */
const WINDOW_LOOKS = [
  `Icon=${join(root, 'resources', 'icon.png')}`,
  'StartupWMClass=chrome-tavrine.localhost__opening_-Default',
]

/** The usual profile gets the links; another one only where nobody else does. */
export function openLinks(scheme: string): void {
  if (isTest) return
  const profile = process.env.PELLWYN_USERDATA_DIR
  const commandFor = (entry: string | null) => {
    const owner = entry === null ? undefined : pathIn(entry, 'PELLWYN_USERDATA_DIR')
    const isFree =
      entry === null || (owner !== undefined && (owner === resolve(profile ?? '') || !existsSync(owner)))
    return !profile || isFree ? startCommand(entry) : null
  }
  registerUrlScheme(scheme, PRODUCT_NAME, commandFor, ...WINDOW_LOOKS)
}
