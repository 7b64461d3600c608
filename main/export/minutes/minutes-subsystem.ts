/*
 * Connects the minutes exporter to the application's request handlers. The exporter's module is
 * loaded at the first call that needs it, and later calls use the same instance, including its
 * memory of saved paths. Handlers that use the exporter pass through one wrapper that settles
 * which errors reach the caller, and a single slot holds the bulk export in progress.
 */
import { MINUTES_BULK_MAX } from '../../../common/minutes.ts'
import { logError } from '../../basics/error-log.ts'
import type { Push } from '../../basics/push.ts'
import { CodedError } from '../../basics/requests.ts'
import type { Subsystem } from '../../basics/subsystem.ts'
import type { MinutesDeps, MinutesExporter } from './minutes-exporter.ts'

export function createMinutesSubsystem(deps: MinutesDeps & { sendToMainWindow: Push }): Subsystem {
  let exporter: Promise<MinutesExporter> | undefined
  let runningBulk: AbortController | null = null

  async function withExporter<T>(work: (exporter: MinutesExporter) => T | Promise<T>): Promise<T> {
    try {
      // Stores the promise and not the finished exporter, so calls that arrive during the import
      // share one instance.
      exporter ??= import('./minutes-exporter.ts').then(({ MinutesExporter }) => new MinutesExporter(deps))
      // The await inside the `try` is needed: a promise returned directly would reject past the
      // `catch`.
      return await work(await exporter)
    } catch (error) {
      // Coded errors already say what the caller should know; others are logged here and reduced
      // to `failed`.
      if (error instanceof CodedError) throw error
      logError('minutes', 'export failed', error)
      throw new CodedError('failed')
    }
  }

  return {
    registerHandlers: handle =>
      handle('minutes', {
        export: (meetingId, options) => withExporter(minutes => minutes.exportMinutes(meetingId, options)),
        showInFolder: path => withExporter(minutes => minutes.showInFolder(path)),
        capabilities: () => ({ bulk: true as const, bulkMax: MINUTES_BULK_MAX }),
        bulkCount: scope => withExporter(minutes => minutes.bulkCount(scope)),
        bulkExport: options => {
          if (runningBulk) throw new CodedError('failed')
          // Filled before anything is awaited, so a second request cannot slip in between the
          // check and the assignment.
          runningBulk = new AbortController()
          const { signal } = runningBulk
          return withExporter(minutes =>
            minutes.exportMinutesBulk(options, signal, progress =>
              deps.sendToMainWindow('minutes:bulkProgress', progress),
            ),
          ).finally(() => {
            // Runs after success, failure and cancel alike; otherwise later bulk exports would be
            // refused.
            runningBulk = null
          })
        },
        // Only signals the abort. The slot stays taken until the export has settled.
        bulkCancel: () => runningBulk?.abort(),
      }),
  }
}
