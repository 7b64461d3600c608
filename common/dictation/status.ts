import type { HelperPermissions, HelperStatus } from './helper-protocol.ts'
import type { DictationSettings } from './settings.ts'
import type { DictationPlatform } from './types.ts'

export interface DictationStatus {
  /** This build offers dictation; `helperAvailable` says whether this computer can run it. */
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
  platform: DictationPlatform
  /** What macOS does with the Fn key; 0 is nothing. */
  fnUsage?: number | null
  running?: string[]
}
