/*
 * Connects pages to dictation: its state and settings, the history, the lexicon, the recording of
 * a key, and the pill's page. Requests answer an `IpcResult`, whereas the pill's page reports
 * audio, failures and button actions by one-way sends that bring nothing back. Capture is driven
 * from the main process: `onStart` names the device, the page delivers samples, and `onStop` ends
 * it.
 */
import type { PermissionKind, RecordedKey } from '../common/dictation/helper-protocol.ts'
import type {
  DictationHistoryEntry,
  HistoryListResult,
  HistoryQuery,
  HistoryStats,
} from '../common/dictation/history.ts'
import type { Lexicon } from '../common/dictation/lexicon.ts'
import type { PillView } from '../common/dictation/pill-view.ts'
import type { DictationSettings } from '../common/dictation/settings.ts'
import type { DictationStatus, SystemFacts } from '../common/dictation/status.ts'
import type { DictationSound, InsertResult } from '../common/dictation/types.ts'
import { listener, port, request, send, signal } from './contract.ts'

/**
 * Shared by the `port` entry below and by whatever waits for the port in the page's window: both
 * sides must use the same text, or the port goes unrecognised.
 */
export const DICTATION_PORT_MESSAGE = 'tavrine-dictation-port'

/** What was heard, or what was written. */
export type HistoryField = 'raw' | 'text'

/**
 * Groups go one level deep, which is as far as `PushChannels` looks; a listener nested deeper
 * would have no typed push. A derived push channel includes the group, so `history.onChanged`
 * hears `dictation:history:changed`. Listeners with their own channel state it twice, since
 * `listener` doesn't infer it: without the type argument it is `never`, and the text is rejected.
 */
export const dictation = {
  getState: request<[], DictationStatus>(),
  setSettings: request<[changes: Partial<DictationSettings>], DictationSettings>(),
  enable: request<[on: boolean], DictationSettings>(),
  /** "start" keeps the helper running for the set-up, until `enable` is called. */
  requestPermission: request<[kind: 'start' | PermissionKind], boolean>(),
  openPermissionPane: request<[kind: PermissionKind | 'keyboard'], boolean>(),
  onState: listener<DictationStatus>(),
  history: {
    list: request<[query?: HistoryQuery], HistoryListResult>(),
    delete: request<[id: string], boolean>(),
    clear: request<[], boolean>(),
    feedback: request<[id: string, feedback: 'down' | null], DictationHistoryEntry | null>(),
    copy: request<[id: string, field: HistoryField], boolean>(),
    paste: request<[id: string, field: HistoryField], InsertResult | 'noText'>(),
    saveAsNote: request<[id: string], boolean>('dictation:history:saveNote'),
    /** As MP3. */
    clip: request<[id: string], Uint8Array | null>(),
    stats: request<[], HistoryStats>(),
    transcribeAgain: request<[id: string], DictationHistoryEntry | null>('dictation:history:retranscribe'),
    onChanged: signal(),
  },
  lexicon: {
    get: request<[], Lexicon>(),
    set: request<[lexicon: Lexicon], Lexicon>(),
  },
  recorder: {
    start: request<[], boolean>('dictation:record:start'),
    stop: request<[], boolean>('dictation:record:stop'),
    onKey: listener<RecordedKey, 'dictation:recorded'>('dictation:recorded'),
  },
  onPauseToggle: signal(),
  systemFacts: request<[], SystemFacts>('dictation:conflicts'),
  onOpenHistory: signal(),
  /** For the pill's page, which is dictation's microphone. */
  capture: {
    onStart: listener<{ deviceId: string | null }, 'dictation:captureStart'>('dictation:captureStart'),
    onStop: listener<{ warmMs: number }, 'dictation:captureStop'>('dictation:captureStop'),
    audio: send<[pcm: Uint8Array, rms: number, meta: { at: number; ctx: number }]>('dictation:captureAudio'),
    failed: send<[errorName: string]>('dictation:captureFailed'),
    openPort: port('dictation:capturePort', DICTATION_PORT_MESSAGE),
  },
  pill: {
    ready: send('dictation:pillReady'),
    dismiss: send('dictation:pillDismiss'),
    expired: send('dictation:pillExpired'),
    finish: send('dictation:pillFinish'),
    undo: send<[undoId: string]>('dictation:pillUndo'),
    onView: listener<PillView, 'dictation:pill'>('dictation:pill'),
    onSound: listener<DictationSound, 'dictation:sound'>('dictation:sound'),
  },
}
