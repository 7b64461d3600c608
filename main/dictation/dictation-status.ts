import type { DictationSettings } from '../../common/dictation/settings.ts'
import type { DictationStatus } from '../../common/dictation/status.ts'
import { helperCommand } from './helper/helper-program.ts'

/** What is known before anything runs; the sidebar asks for it with the first frame. */
export function statusAtRest(settings: DictationSettings, resources: string): DictationStatus {
  const helperAvailable = helperCommand(resources) !== null
  return {
    available: helperAvailable,
    platform: process.platform,
    settings,
    permissions: null,
    helper: 'stopped',
    helperAvailable,
    historyCount: 0,
    queued: 0,
    unboundModifier: null,
  }
}
