import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { PRODUCT_NAME } from '../../common/product.ts'
import { hasLoginItem, setLoginItem } from '../../platform/login-item.ts'
import { registerUrlScheme } from '../../platform/url-scheme.ts'
import { root } from '../basics/build.ts'

/** A test's profile is gone soon, and must leave nothing on the desktop. */
const isTest = Boolean(process.env.PELLWYN_USERDATA_DIR) && process.argv.includes('--control')
const PATHS = ['TAVRINE_HOSTS', 'PELLWYN_USERDATA_DIR']

/** How the desktop starts this same application: with the hosts and the profile of this start, and never with a key. */
function startCommand(env = process.env): string[] {
  const paths = PATHS.flatMap(name => (env[name] ? [`${name}=${resolve(env[name])}`] : []))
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
  await setLoginItem(itemName(), PRODUCT_NAME, on ? [...startCommand(), '--background'] : null)
}

/** The hosts may be others than last time, and the application may have moved. */
export async function renewLoginItem(): Promise<void> {
  if (hasLoginItem(itemName())) await startAtLogin(true)
}

/** The usual profile gets the links; another one only where nobody else does. */
export function openLinks(scheme: string): void {
  if (isTest) return
  const profile = process.env.PELLWYN_USERDATA_DIR
  const mayReplace = (entry: string) => {
    const owner = /PELLWYN_USERDATA_DIR=([^\s"]+)/.exec(entry)?.[1]
    return !profile || (owner !== undefined && (owner === resolve(profile) || !existsSync(owner)))
  }
  registerUrlScheme(scheme, PRODUCT_NAME, startCommand(), mayReplace)
}
