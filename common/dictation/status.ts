import type { HelperPermissions, HelperStatus } from './helper-protocol.ts'
import type { DictationSettings } from './settings.ts'
import type { KeyLayout } from './types.ts'

export interface DictationStatus {
  /** Pages offer dictation. Settings and the dictation page show it always, and there `helperAvailable` counts. */
  available: boolean
  /** The operating system: "darwin", "win32" or "linux". */
  platform: string
  settings: DictationSettings
  permissions: HelperPermissions | null
  helper: HelperStatus
  helperAvailable: boolean
  historyCount: number
  queued: number
  unboundModifier: number | null
}

/** What else on this computer may want the same keys. */
export interface SystemFacts {
  keyLayout: KeyLayout
  /** What macOS does with the Fn key; 0 is nothing. */
  fnUsage?: number | null
  running?: string[]
}
