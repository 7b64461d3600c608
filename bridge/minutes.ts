import type { BulkExportRequest, BulkProgress, BulkScope, MinutesOptions } from '../common/minutes.ts'
import { listener, request } from './contract.ts'

export type Saved<More = object> = ({ path: string } & More) | { canceled: true }

/** Failures carry a `MinutesErrorCode` and no message. */
export const minutes = {
  export: request<[meetingId: string, options: MinutesOptions], Saved>(),
  /** Only for a file that was exported in this run. */
  showInFolder: request<[path: string]>(),
  capabilities: request<[], { bulk: true; bulkMax: number }>(),
  bulkCount: request<[scope: BulkScope], { count: number }>(),
  bulkExport: request<[BulkExportRequest], Saved<{ exported: number; skipped: number }>>(),
  bulkCancel: request(),
  onBulkProgress: listener<BulkProgress>(),
}
