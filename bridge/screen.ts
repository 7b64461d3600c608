import type { RecordingMode } from '../common/screen-capture.ts'
import { ask, plainRequest, request } from './contract.ts'

export interface CaptureSource {
  id: string
  name: string
  /** A small PNG as a data URL. */
  thumbnailDataUrl: string
  isScreen: boolean
}

export interface ScreenSource extends CaptureSource {
  displayId?: string
  displayLabel?: string
  /** Displays counted from 1, from left to right. */
  position?: number
  isPrimary: boolean
  width?: number
  height?: number
}

export interface SourceList {
  screens: ScreenSource[]
  windows: CaptureSource[]
  /** The display that holds the main window. */
  preferredDisplayId?: string
}

export const screen = {
  /** Codes: "denied", "sources-unavailable". */
  listSources: request<[], SourceList>(),
  /** Codes: "needs-selection", "source-gone", "sources-unavailable". */
  prepareCapture: request<
    [{ mode: RecordingMode; sourceId?: string }],
    { sourceId: string; displayId?: string }
  >(),
  /** The page has dropped the stream, so the prepared source need not be kept ready. */
  releaseCapture: ask(),
  openPermissions: plainRequest(),
}
