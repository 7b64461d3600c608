import type { ShareImportResult, ShareInfo, ShareOptions } from '../common/share.ts'
import { request } from './contract.ts'

export const share = {
  /**
   * Publishes the meeting, or publishes it again as it is now. Fails with "other_link" when that would end a link that
   * was not made here.
   */
  create: request<[meetingId: string, options?: ShareOptions], ShareInfo>(),
  get: request<[meetingId: string], ShareInfo | null>(),
  /** As the backend knows it: the link may have been published or removed on another device. */
  isPublished: request<[meetingId: string], boolean>(),
  /** Returns the link at once; it opens nothing until `create` has run. A link from elsewhere comes without its key. */
  prepare: request<[meetingId: string], ShareInfo>(),
  /** Ends the link, and returns another one as `prepare` does. */
  remove: request<[meetingId: string], ShareInfo>(),
  import: request<[link: string], ShareImportResult>(),
}
