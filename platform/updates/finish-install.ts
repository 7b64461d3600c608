import fs from 'node:fs'
import { join, relative, sep } from 'node:path'

/** Only the program's own files lie in these, so what a version leaves out goes. */
const OWN_FOLDERS = ['node_modules', 'dist']
/** Replaced last, because it is what finishes an installation that was cut off. */
const STARTER = join('scripts', 'run.mjs')

export const updateFolder = (root: string) => join(root, '.update')
export const isOwnFile = (path: string) => OWN_FOLDERS.includes(path.split(sep, 1)[0]!)

/**
 * Moves the version that waits in ".update/installing" into the application's folder, and leaves whatever else lies
 * there alone. Each file is replaced at once, and the next start goes on where this was cut off. Two may do it at
 * the same time.
 */
export function finishInstall(root: string): void {
  const installing = join(updateFolder(root), 'installing')
  const own = orMissing(() => fs.readFileSync(join(installing, 'own-files.json'), 'utf8'))
  if (own === undefined) return fs.rmSync(installing, { recursive: true, force: true })
  const files = join(installing, 'files')
  moveInto(files, root, join(files, STARTER))
  orMissing(() => fs.renameSync(join(files, STARTER), join(root, STARTER)))
  const brought = new Set<string>(JSON.parse(own))
  const isOld = (path: string) => !brought.has(relative(root, path))
  const broughtPackages = new Set([...brought].map(packageOf))
  // what is left of an old package could hide a new one
  const mustGo = (path: string) => broughtPackages.has(packageOf(relative(root, path)))
  forFiles(join(root, 'node_modules'), path => {
    if (isOld(path)) mustGo(path) ? fs.rmSync(path, { force: true }) : orMissing(() => retire(path))
  })
  forFiles(join(root, 'dist'), path => isOld(path) && orMissing(() => retire(path)))
  const done = join(updateFolder(root), 'done')
  fs.rmSync(done, { recursive: true, force: true })
  orMissing(() => fs.renameSync(installing, done))
  fs.rmSync(done, { recursive: true, force: true })
  const others = orMissing(() => fs.readdirSync(updateFolder(root)))
  if (others?.length === 0) orMissing(() => fs.rmdirSync(updateFolder(root)))
}

function moveInto(source: string, target: string, except: string): void {
  for (const entry of entriesOf(source)) {
    const [from, to] = [join(source, entry.name), join(target, entry.name)]
    if (from === except) continue
    const there = fs.lstatSync(to, { throwIfNoEntry: false })
    // something of the user's has a new folder's name, perhaps a link to files that others need too
    if (there && there.isDirectory() !== entry.isDirectory())
      orMissing(() => fs.renameSync(to, `${to}.before-${Date.now()}`))
    if (entry.isDirectory()) {
      fs.mkdirSync(to, { recursive: true })
      moveInto(from, to, except)
    } else orMissing(() => fs.renameSync(from, to))
  }
}

function forFiles(folder: string, action: (path: string) => void): void {
  // a link may lead to packages that others need too
  if (!fs.lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) return
  for (const entry of entriesOf(folder)) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) forFiles(path, action)
    else action(path)
  }
}

/** The outermost package that a file in "node_modules" belongs to. */
function packageOf(path: string): string {
  const names = path.split(sep)
  return names.slice(0, names[1]?.startsWith('@') ? 3 : 2).join(sep)
}

/** The old version may still run with another profile and load it, so it stays until the update after this one. */
function retire(path: string): void {
  if (fs.lstatSync(path).mtimeMs === 0) fs.rmSync(path)
  else fs.lutimesSync(path, 0, 0)
}

const entriesOf = (folder: string) => orMissing(() => fs.readdirSync(folder, { withFileTypes: true })) ?? []

function orMissing<T>(action: () => T): T | undefined {
  try {
    return action()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
}
