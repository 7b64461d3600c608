import type { ShareInfo } from '../common/meeting.ts'
import type { ShareImportResult, ShareOptions } from '../common/share.ts'
import { request } from './contract.ts'

export const share = {
  /** Publishes the meeting, or publishes it again as it is now. */
  create: request<[meetingId: string, options?: ShareOptions], ShareInfo>(),
  get: request<[meetingId: string], ShareInfo | null>(),
  /** Returns the link at once; it opens nothing until `create` has run. */
  prepare: request<[meetingId: string], ShareInfo>(),
  import: request<[link: string], ShareImportResult>(),
}
