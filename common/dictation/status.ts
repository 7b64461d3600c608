import type { HelperPermissions, HelperStatus } from './helper-protocol.ts'
import type { DictationSettings } from './settings.ts'
import type { KeyLayout } from './types.ts'

export interface DictationStatus {
  /** It works on this computer. Settings and the dictation page show it always. */
  available: boolean
  /** The operating system: "darwin", "win32" or "linux". */
  platform: string
  settings: DictationSettings
  permissions: HelperPermissions | null
  helper: HelperStatus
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
