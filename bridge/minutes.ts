import { listener, request } from './contract.ts'

export const minutes = {
  export: request<[unknown, unknown], unknown>(),
  showInFolder: request<[unknown], unknown>(),
  capabilities: request<[], unknown>(),
  bulkCount: request<[unknown], unknown>(),
  bulkExport: request<[unknown], unknown>(),
  bulkCancel: request<[], unknown>(),
  onBulkProgress: listener<unknown>(),
}
