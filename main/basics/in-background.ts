import { logError } from './error-log.ts'

/** Runs work that nobody waits for. A failure goes to the error log; being aborted is no failure. */
export function inBackground(area: string, failure: string, work: () => unknown): void {
  void (async () => {
    try {
      await work()
    } catch (error) {
      if (!isAbort(error)) logError(area, failure, error)
    }
  })()
}

export function isAbort(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError'
}
