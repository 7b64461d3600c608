import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** What this build is. A packaged one comes without the local services, and no environment bends it. */
export const root = dirname(dirname(import.meta.dirname))
export const packaged = !existsSync(join(root, 'local-services'))
export const version: string = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version
