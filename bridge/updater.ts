import type { ReleaseNotes } from '../common/updates.ts'
import { listener, request, signal } from './contract.ts'

export interface UpdateNotice {
  version: string
  required: boolean
}

export interface UpdateProgress {
  percent: number
  transferred: number
  total: number | null
}

export interface UpdateStatus {
  phase: 'stalled' | 'retrying'
  attempt: number
  maxAttempts: number
}

/** What a listener below gets, with the listener's kind. */
export type UpdateEvent =
  | ({ type: 'available' } & UpdateNotice & { releaseNotes: ReleaseNotes })
  | ({ type: 'progress' } & UpdateProgress)
  | ({ type: 'status' } & UpdateStatus)
  | ({ type: 'downloaded' } & UpdateNotice)
  | { type: 'error'; message: string }

export const updater = {
  /** How far the update is, as the events that a page would have heard that was there all the time. */
  current: request<[], UpdateEvent[]>(),
  /** Resolves when the download that it starts has ended too. */
  check: request(),
  download: request(),
  openDownloadPage: request(),
  /** Does nothing during a recording. */
  quitAndInstall: request(),
  onAvailable: listener<UpdateNotice & { releaseNotes: ReleaseNotes }>(),
  onNotAvailable: signal(),
  onProgress: listener<UpdateProgress>(),
  onStatus: listener<UpdateStatus>(),
  onDownloaded: listener<UpdateNotice>(),
  onError: listener<{ message: string }>(),
}
