/*
 * Reads the company's audit log, as plain rows, page by page or as a CSV file on disk. Queries are
 * limited before they are sent, and the export passes from the backend through the user's choice
 * of a file to the disk.
 */
import { readAuditPage } from '../../common/company/audit.ts'
import { failed, succeeded } from '../../common/company/errors.ts'
import { count } from '../../common/company/readers.ts'
import { replaceFile } from '../basics/atomic-file.ts'
import { logError } from '../basics/error-log.ts'
import { objectOf } from './arguments.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'
import { auditQuery, wholeBetween } from './queries.ts'

const DEFAULT_ROWS = 60

/** `chooseCsvPath` proposes the file name to the user, and returns null when they cancel. */
export function auditOperations(
  { api }: CompanyContext,
  chooseCsvPath: (fileName: string) => Promise<string | null>,
) {
  return {
    // The default also replaces a limit below 1, since that is cut to 0: 0.5 asks for 60 rows, 500
    // for 200.
    audit: limit =>
      api.request(
        `/audit?limit=${wholeBetween(Math.trunc(count(limit)) || DEFAULT_ROWS, 1, 200)}`,
        page => readAuditPage(page).rows,
      ),
    auditPage: query => api.request(`/audit${auditQuery(objectOf(query))}`, readAuditPage),
    exportAudit: async query => {
      // Held in memory as a whole until a file is chosen; a failure is handed on as it came.
      const csv = await api.requestText(`/audit${auditQuery(objectOf(query), 'csv')}`)
      if (!csv.ok) return csv
      try {
        const path = await chooseCsvPath(`tavrine-audit-${new Date().toISOString().slice(0, 10)}.csv`)
        // Null from the dialog skips the write but still counts as success, so the caller tells a
        // cancelled export by its null data.
        if (path) await replaceFile(path, csv.data)
        return succeeded(path)
      } catch (error) {
        // Reached by a failing dialog as well as a failing write; the cause goes to the log, the
        // caller gets only the code.
        logError('company', 'the audit log could not be saved', error)
        return failed('unavailable')
      }
    },
  } satisfies CompanyOperations
}
