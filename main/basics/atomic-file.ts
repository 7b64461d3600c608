import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import {
  chmod,
  copyFile,
  type FileHandle,
  link,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
} from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parseJson } from '../../common/values.ts'
import { logError } from './error-log.ts'
import { jsonBytes } from './json-bytes.ts'
import { KeyedLock } from './keyed-lock.ts'

interface ReplaceOptions {
  /** 0o600 for keys, sign-in data and account state. */
  mode?: number
  /** Keeps the file as it was before beside it. */
  backup?: boolean
  /** False only for a file that is worth nothing once the computer itself has stopped. */
  flush?: boolean
}

export interface JsonOptions extends ReplaceOptions {
  /** For files that nobody reads but the application. */
  compact?: boolean
}

type Text = string | Uint8Array
/** An object becomes JSON. */
type Content = Text | object
export type Replacement = readonly [path: string, content: Content]

const MAX_WRITE_BYTES = 2 ** 30

/** Tells this run's temporary files from those that a crash of an earlier one left. */
const thisRun = randomBytes(6).toString('hex')
let temporaries = 0

/**
 * Puts new content in a file's place so that a crash at any moment leaves either the old file or the new one,
 * whole. Missing folders are made. A failure leaves the old file as it was and no temporary one behind.
 */
export function replaceFile(path: string, content: Content, options?: ReplaceOptions): Promise<void> {
  return replaceFiles([[path, content]], options)
}

/**
 * The same for files that belong together: none is replaced before all of them are written, so that a full
 * disk leaves every one as it was.
 */
export async function replaceFiles(
  files: readonly Replacement[],
  { mode = 0o644, backup = false, flush = true }: ReplaceOptions = {},
): Promise<void> {
  const written = files.map(([path]) => [path, temporaryName(path)] as const)
  const folders = [...new Set(files.map(([path]) => dirname(path)))]
  try {
    for (const folder of folders) await mkdir(folder, { recursive: true })
    await allDone(
      files.map(async ([, content], i) => {
        await using file = await open(written[i]![1], 'wx', mode)
        const isText = typeof content === 'string' || content instanceof Uint8Array
        await writeWhole(file, isText ? content : await jsonBytes(content))
        if (flush) await file.sync()
      }),
    )
    if (backup) for (const [path] of files) await keepCopy(path)
    for (const [path, temporary] of written) await rename(temporary, path)
  } catch (error) {
    for (const [, temporary] of written) await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  if (flush) for (const folder of folders) await syncFolder(folder)
}

/**
 * Writes in as few steps as the system allows. The platform's own call takes half a megabyte at a time and waits
 * for the main loop in between.
 */
export async function writeWhole(file: FileHandle, content: Text, position = 0): Promise<void> {
  const bytes = typeof content === 'string' ? Buffer.from(content) : content
  for (let done = 0; done < bytes.length; ) {
    const length = Math.min(bytes.length - done, MAX_WRITE_BYTES)
    done += (await file.write(bytes, done, length, position + done)).bytesWritten
  }
}

/**
 * Keeps a file as it is now under the name with ".bak", for as long as it is only ever replaced. It takes no
 * room on the disk where that can be had. A copy that can't be made is no reason not to go on.
 */
export async function keepCopy(path: string): Promise<void> {
  const temporary = temporaryName(path)
  try {
    await link(path, temporary).catch(() => copyFile(path, temporary))
    await rename(temporary, `${path}.bak`)
  } catch {
    // there was no file yet, or there is no room
  }
  // still there when nothing changed since the last copy
  await rm(temporary, { force: true }).catch(() => {})
}

/** `removeLeftovers` knows a file of this name after a crash. */
export function temporaryName(path: string): string {
  return `${path}.${thisRun}-${++temporaries}.tmp`
}

/** Deletes what a crash of an earlier run left of replacements in this folder. */
export async function removeLeftovers(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  for (const name of names) {
    const run = /\.([0-9a-f]{12})-\d+\.tmp$/.exec(name)?.[1]
    if (run && run !== thisRun) await rm(join(folder, name), { force: true }).catch(() => {})
  }
}

/** Nothing comes between the reading and the writing of one JSON file. */
const order = new KeyedLock()

/** When every JSON file that is being written is on disk. */
export function jsonFilesWritten(): Promise<void> {
  return order.idle()
}

export function replaceJsonFile(path: string, value: object, options?: JsonOptions): Promise<void> {
  return order.run(path, () => writeJson(path, value, options))
}

function writeJson(path: string, value: object, { compact, ...options }: JsonOptions = {}): Promise<void> {
  return replaceFile(path, compact ? JSON.stringify(value) : value, options)
}

/**
 * Reads a JSON file that `accepts` finds sound. A damaged one is set aside as ".corrupt-" and the time, and its
 * copy takes its place; null when there is neither. Only real read failures are thrown.
 */
export function readJsonFile<T>(
  path: string,
  accepts: (value: unknown) => value is T,
  notifySetAside?: (kept: string) => void,
): Promise<T | null> {
  return order.run(path, () => readOrRestore(path, accepts, notifySetAside))
}

/**
 * Writes what `change` makes of a file that only the user can read, unless that is the value it was given. A file
 * that can't be read or written stays as it is, and fails the change.
 */
export function changeJsonFile<T extends object>(
  path: string,
  accepts: (value: unknown) => value is T,
  change: (stored: T | null) => T | Promise<T>,
  options?: JsonOptions,
): Promise<T> {
  return order.run(path, async () => {
    const stored = await readOrRestore(path, accepts)
    const changed = await change(stored)
    if (changed !== stored) await writeJson(path, changed, { mode: 0o600, ...options })
    return changed
  })
}

async function readOrRestore<T>(
  path: string,
  accepts: (value: unknown) => value is T,
  notifySetAside = (kept: string) =>
    console.warn(`[Files] ${path} was damaged, its last copy takes its place; kept as ${kept}`),
): Promise<T | null> {
  const stored = await readSound(path, accepts)
  if (stored) return stored
  if (stored === null) {
    const kept = `${path}.corrupt-${Date.now()}`
    await rename(path, kept)
    notifySetAside(kept)
  }
  const copy = await readSound(`${path}.bak`, accepts)
  if (copy) await copyFile(`${path}.bak`, path)
  return copy ?? null
}

/** Undefined when there is no such file, null when it is damaged. */
async function readSound<T>(
  path: string,
  accepts: (value: unknown) => value is T,
): Promise<T | null | undefined> {
  try {
    const value = parseJson((await readFile(path)).toString())
    return accepts(value) ? value : null
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
}

/** The first account that comes without a file of its own takes over the one from before there were accounts. */
export async function adoptSharedFile(shared: string, own: string): Promise<void> {
  if (existsSync(own)) return
  try {
    await rename(shared, own)
    await chmod(own, 0o600)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
      logError('files', `${shared} was not taken over`, error)
  }
}

export async function readJson(path: string): Promise<unknown> {
  return JSON.parse(await readText(path))
}

/** Without the mark that some editors put before the text. */
export async function readText(path: string): Promise<string> {
  return new TextDecoder().decode(await readFile(path))
}

/** Waits for every one, also when one fails, so that nothing goes on behind the caller's back. */
async function allDone(work: Array<Promise<unknown>>): Promise<void> {
  for (const result of await Promise.allSettled(work)) if (result.status === 'rejected') throw result.reason
}

/** Without this a power cut can bring the old name back; not every system allows it. */
async function syncFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => null)
  await handle?.sync().catch(() => {})
  await handle?.close()
}
