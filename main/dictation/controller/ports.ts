import type { WebSocket } from 'ws'
import type { PillView } from '../../../common/dictation/pill-view.ts'
import type { DictationSettings } from '../../../common/dictation/settings.ts'
import type {
  AppCategory,
  DictationOutcomeRecord,
  DictationSound,
  KeyLayout,
} from '../../../common/dictation/types.ts'
import type { DictationApi } from '../backend/dictation-api.ts'
import type { DictationAccount } from '../dictation-account.ts'
import type { SendToHelper } from '../helper/helper-requests.ts'

export interface ControllerPorts {
  keyLayout: KeyLayout
  /** Read at every use, so that a change applies at once. */
  settings: () => DictationSettings
  /** Null while signed out. */
  account: () => DictationAccount | null
  isMeetingRecording: () => boolean
  sendToHelper: SendToHelper
  /** `stop` keeps the microphone open that long for the next dictation, though nobody listens. */
  capture: { start: () => void; stop: (warmMs: number) => void }
  api: Pick<DictationApi, 'clean' | 'command' | 'transcribe' | 'warm'>
  remoteSttModel: () => string | null
  keys: { take: () => Promise<string>; warm: () => void }
  openSocket: (key: string) => WebSocket
  encodeClip: (pcm: Uint8Array) => Promise<Uint8Array>
  writeClipboard: (text: string) => unknown
  onFinished: (record: DictationOutcomeRecord, about: { category: AppCategory; reason?: 'offline' }) => void
  onPill: (view: PillView) => void
  onSound: (kind: DictationSound) => void
  onObserved: (edit: { inserted: string; edited: string }) => void
  onPauseRecording: () => void
}
