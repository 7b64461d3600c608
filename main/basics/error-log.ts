import { appendFile, mkdir } from 'node:fs/promises'
import { join } from 'node:path'

let folder: string | null = null
let queue: string[] = []
let writing = false
const logged = new WeakSet<Error>()

/** Errors worth keeping go to one file a day in this folder; until it is set they wait. */
export function openErrorLog(errorLogFolder: string): void {
  folder = errorLogFolder
  void flush()
}

/** Records a failure that some area ("sync", "recovery", …) wants remembered. Returns at once and never fails. */
export function logError(source: string, message: string, error?: unknown): void {
  const timestamp = new Date().toISOString()
  const stack = error instanceof Error ? error.stack : undefined
  if (error instanceof Error) logged.add(error)
  queue.push(`${JSON.stringify({ timestamp, source, message, stack })}\n`)
  console.error(`[ErrorLog][${source}] ${message}`, error ?? '')
  void flush()
}

/** For a catch-all: skips an error that was logged where it happened. */
export function logErrorOnce(source: string, message: string, error: unknown): void {
  if (!(error instanceof Error && logged.has(error))) logError(source, message, error)
}

async function flush(): Promise<void> {
  if (writing || folder === null || queue.length === 0) return
  writing = true
  const lines = queue
  queue = []
  try {
    await mkdir(folder, { recursive: true })
    await appendFile(join(folder, `error-${new Date().toISOString().slice(0, 10)}.jsonl`), lines.join(''))
  } catch {
    // nobody could be told
  }
  writing = false
  void flush()
}
