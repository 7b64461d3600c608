import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

export interface Folders {
  userData: string
  documents: string
  downloads: string
  logs: string
}

/**
 * Where the system wants an application's files. With `profile` everything lies in that one folder, so a test
 * or a second profile touches nothing of the user's.
 */
export function systemFolders(
  name: string,
  profile = '',
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): Folders {
  if (profile) {
    const root = resolve(profile)
    return {
      userData: root,
      documents: join(root, 'Documents'),
      downloads: join(root, 'Downloads'),
      logs: join(root, 'logs'),
    }
  }
  const home = homedir()
  const usual = { documents: join(home, 'Documents'), downloads: join(home, 'Downloads') }
  if (platform === 'darwin') {
    const library = join(home, 'Library')
    return {
      ...usual,
      userData: join(library, 'Application Support', name),
      logs: join(library, 'Logs', name),
    }
  }
  if (platform === 'win32') {
    const userData = join(env.APPDATA ?? join(home, 'AppData', 'Roaming'), name)
    return { ...usual, userData, logs: join(userData, 'logs') }
  }
  const config = env.XDG_CONFIG_HOME || join(home, '.config')
  const userData = join(config, name)
  return {
    userData,
    documents: linuxUserFolder('DOCUMENTS', config, home) ?? usual.documents,
    downloads: linuxUserFolder('DOWNLOAD', config, home) ?? usual.downloads,
    logs: join(userData, 'logs'),
  }
}

/** The desktop's own names, such as "Dokumente", stand in one file. */
function linuxUserFolder(kind: string, config: string, home: string): string | null {
  const file = join(config, 'user-dirs.dirs')
  if (!existsSync(file)) return null
  const found = new RegExp(`^XDG_${kind}_DIR="(.*)"`, 'm').exec(readFileSync(file, 'utf8'))?.[1]
  return found ? found.replace('$HOME', home) : null
}
