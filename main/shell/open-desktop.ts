import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { PRODUCT_NAME } from '../../common/product.ts'
import { browserFolder, findBrowser, missingBrowserMessage } from '../../platform/browser/browser-program.ts'
import { Desktop } from '../../platform/desktop.ts'
import type { Folders } from '../../platform/folders.ts'
import { packaged, root } from '../basics/build.ts'
import { StartError } from './start-error.ts'

export const MAIN_WINDOW = { width: 1200, height: 800, minSize: { width: 640, height: 480 } }

/** The window's ground before a page paints is in the theme the user left it in. */
function startsDark(userData: string): boolean {
  try {
    return !/"theme": "light"/.test(readFileSync(join(userData, 'pellwyn-settings.json'), 'utf8'))
  } catch {
    // a first start
    return true
  }
}

/** Has the browser start at once: it takes longest, and everything else gets ready meanwhile. */
export async function openDesktop(args: string[], folders: Folders): Promise<Desktop> {
  const program = findBrowser()
  if (!program) throw new StartError(missingBrowserMessage())
  const isDark = startsDark(folders.userData)
  const desktop = new Desktop({
    title: PRODUCT_NAME,
    program,
    profileFolder: browserFolder(program, join(folders.userData, 'windows')),
    crashFolder: browserFolder(program, join(folders.userData, 'crashes')),
    origin: 'http://tavrine.localhost',
    pageFolder: join(root, 'dist', 'pages'),
    headless: args.includes('--headless'),
    debugPort: packaged ? undefined : process.env.PELLWYN_DEVTOOLS_PORT,
    isDark,
    background: isDark ? '#121316' : '#f5f4f0',
  })
  await desktop.start(args.includes('--background') ? undefined : MAIN_WINDOW)
  return desktop
}
