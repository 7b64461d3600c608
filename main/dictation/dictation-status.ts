import type { DictationSettings } from '../../common/dictation/settings.ts'
import type { DictationStatus } from '../../common/dictation/status.ts'
import { helperCommand } from './helper/helper-program.ts'

/** What is known before anything runs; the sidebar asks for it with the first frame. */
export function statusAtRest(settings: DictationSettings, resources: string): DictationStatus {
  return {
    available: helperCommand(resources) !== null,
    platform: process.platform,
    settings,
    permissions: null,
    helper: 'stopped',
    historyCount: 0,
    queued: 0,
    unboundModifier: null,
  }
}
