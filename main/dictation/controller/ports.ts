import type { WebSocket } from 'ws'
import type { TermPoolEntry } from '../../../common/dictation/learning/term-ranking.ts'
import type { Lexicon } from '../../../common/dictation/lexicon.ts'
import type { PillView } from '../../../common/dictation/pill-view.ts'
import type { DictationSettings } from '../../../common/dictation/settings.ts'
import type {
  AppCategory,
  DictationOutcomeRecord,
  DictationSound,
  KeyLayout,
} from '../../../common/dictation/types.ts'
import type { DictationApi } from '../backend/dictation-api.ts'
import type { UsageBatcher } from '../backend/usage-batcher.ts'
import type { SendToHelper } from '../helper/helper-requests.ts'
import type { DictationHistoryStore } from '../history/history-store.ts'
import type { NotesInbox } from '../notes-inbox.ts'
import type { LiveSpool } from '../queue/live-spool.ts'
import type { OfflineQueue } from '../retry/offline-queue.ts'

/** What belongs to the signed-in user. A dictation keeps the one that it began with. */
export interface AccountPorts {
  /** Aborted when the user changes. */
  signal: AbortSignal
  history: DictationHistoryStore | null
  spool: LiveSpool
  lexicon: {
    current: Lexicon
    hints: () => string[]
    pool: () => TermPoolEntry[]
    recordUse: (terms: string[], category: AppCategory) => void
  }
  inbox: Pick<NotesInbox, 'saveNote'>
  queue: Pick<OfflineQueue, 'enqueue'>
  usage: Pick<UsageBatcher, 'add'>
}

export interface ControllerPorts {
  keyLayout: KeyLayout
  /** Read at every use, so that a change applies at once. */
  settings: () => DictationSettings
  /** Null while signed out. */
  account: () => AccountPorts | null
  isMeetingRecording: () => boolean
  sendToHelper: SendToHelper
  capture: { start: () => void; stop: () => void }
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
