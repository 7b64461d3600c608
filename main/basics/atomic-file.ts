import { randomBytes } from 'node:crypto'
import { copyFile, mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'

export interface ReplaceOptions {
  /** 0o600 for keys, sign-in data and account state. */
  mode?: number
  /** Keeps the file as it was before beside it; false for files that are written again and again. */
  backup?: boolean
}

/**
 * Puts new content in a file's place so that a crash at any moment leaves either the old file or the new one,
 * whole. Missing folders are made. A failure leaves the old file as it was and no temporary one behind.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  { mode = 0o644, backup = true }: ReplaceOptions = {},
): Promise<void> {
  const temporary = `${path}.${randomBytes(6).toString('hex')}.tmp`
  await mkdir(dirname(path), { recursive: true })
  try {
    const file = await open(temporary, 'wx', mode)
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    if (backup) await copyFile(path, `${path}.bak`).catch(ignoreMissing)
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  await syncFolder(dirname(path))
}

export function replaceJsonFile(path: string, value: unknown, options?: ReplaceOptions): Promise<void> {
  return replaceFile(path, `${JSON.stringify(value, null, 2)}\n`, options)
}

/**
 * Reads a JSON file that `accepts` finds sound. A damaged one is set aside as ".corrupt-" and the time, and its
 * copy takes its place; null when there is neither. Only real read failures are thrown.
 */
export async function readJsonFile<T>(
  path: string,
  accepts: (value: unknown) => value is T,
): Promise<T | null> {
  const stored = await readIfPresent(path)
  if (stored !== null) {
    const value = parsed(stored, accepts)
    if (value !== null) return value
    await rename(path, `${path}.corrupt-${Date.now()}`)
    console.warn(`[Files] ${path} was damaged and is set aside; its last copy takes its place`)
  }
  const copy = await readIfPresent(`${path}.bak`)
  const value = copy === null ? null : parsed(copy, accepts)
  if (value !== null) await copyFile(`${path}.bak`, path)
  return value
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function parsed<T>(text: string, accepts: (value: unknown) => value is T): T | null {
  try {
    const value: unknown = JSON.parse(text)
    return accepts(value) ? value : null
  } catch {
    return null
  }
}

async function readIfPresent(path: string): Promise<string | null> {
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    ignoreMissing(error)
    return null
  }
}

function ignoreMissing(error: unknown): void {
  if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
}

/** Without this a power cut can bring the old name back; not every system allows it. */
async function syncFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => null)
  await handle?.sync().catch(() => {})
  await handle?.close()
}
