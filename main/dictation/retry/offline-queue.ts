/*
 * Holds recordings that await transcription and retries them until the backend takes them. Loading
 * fills the map from the store, then turns orphaned spools into further items. A timer or a
 * history-only item starts a drain, which delivers one item after another: transcribe, save the
 * note, update the history row, then remove the item. Callers share one timer and one running
 * drain, and an aborted account signal stops both new timers and deliveries.
 */
import { HOUR_MS } from '../../../common/clock.ts'
import { KEEP_AUDIO_MIN_BYTES, speechSeconds } from '../../../common/dictation/audio.ts'
import { BLANK_ENTRY } from '../../../common/dictation/history.ts'
import type { PillNotice } from '../../../common/dictation/pill-view.ts'
import { cleanForInsert } from '../../../common/dictation/text/pipeline.ts'
import { countWords } from '../../../common/dictation/text/tokens.ts'
import { RouteError } from '../backend/dictation-api.ts'
import { cleanupContextFor } from '../controller/focused-field.ts'
import type { ControllerPorts } from '../controller/ports.ts'
import { withHistory } from '../controller/settle.ts'
import type { DictationAccount } from '../dictation-account.ts'
import type { LiveSpoolMeta } from '../queue/live-spool.ts'
import type { OfflineQueueItem, OfflineQueueStore } from '../queue/offline-queue-store.ts'

const RETRY_MS = 10_000
const REFUSED_RETRY_MS = HOUR_MS

export interface QueuePorts extends Pick<ControllerPorts, 'api' | 'settings' | 'encodeClip'> {
  notice: (kind: PillNotice) => void
  onQueueChanged: () => void
}

/** The backend won't take this clip, but may take the next. */
const isRefusal = (error: unknown) =>
  error instanceof RouteError && error.status < 500 && ![401, 408, 429].includes(error.status)

/**
 * One account's speech that couldn't be transcribed when it was spoken. Its text becomes a note and is never
 * typed: the moment for that has passed.
 */
export class OfflineQueue {
  readonly #store: OfflineQueueStore
  readonly #account: DictationAccount
  readonly #ports: QueuePorts
  /**
   * Insertion order is delivery order. The notBefore mark is set only in memory, so a refused clip
   * is tried again soon after a restart.
   */
  readonly #items = new Map<string, OfflineQueueItem & { notBefore?: number }>()
  #timer: NodeJS.Timeout | undefined
  #draining: Promise<void> | null = null

  constructor(store: OfflineQueueStore, account: DictationAccount, ports: QueuePorts) {
    this.#store = store
    this.#account = account
    this.#ports = ports
  }

  get queued(): number {
    return this.#items.size
  }

  /** Takes up what earlier runs left: queued clips, and the spools of dictations that never ended. */
  async load(): Promise<void> {
    // A failed read yields undefined, and the spools below are still recovered.
    const stored = await this.#store
      .load()
      .catch(error => console.warn('[Dictation] offline queue read failed', error))
    for (const item of stored ?? []) this.#items.set(item.id, item)
    this.#schedule()
    const { spool } = this.#account
    for (const { meta, pcm } of spool.orphans()) {
      // The spool is discarded when its id is already queued, when it holds too little audio, or
      // once its clip has reached the disk. If that write failed, the spool stays as the only
      // lasting copy.
      const unneeded = this.#items.has(meta.id) || pcm.length < KEEP_AUDIO_MIN_BYTES
      if (unneeded || (await this.#recover(meta, pcm))) spool.discard(meta.id)
    }
  }

  /** Resolves to whether it reached the disk; it waits in memory either way. */
  async enqueue(item: OfflineQueueItem): Promise<boolean> {
    let stored = true
    await this.#store.put(item).catch(error => {
      console.warn('[Dictation] offline queue write failed', error)
      stored = false
    })
    this.#items.set(item.id, item)
    this.#ports.onQueueChanged()
    // An item for a history row starts a drain at once; the others wait for the timer.
    if (item.dest === 'history') void this.drainQueue()
    else this.#schedule()
    return stored
  }

  drainQueue(): Promise<void> {
    // Callers during a drain get the same promise, so no clip is sent twice at once. Whatever the
    // drain leaves behind gets a new timer.
    this.#draining ??= this.#drain().finally(() => {
      this.#draining = null
      this.#schedule()
    })
    return this.#draining
  }

  async #recover({ id, mode, at }: LiveSpoolMeta, pcm: Buffer): Promise<boolean> {
    const clip = await this.#ports.encodeClip(pcm)
    // The account may have ended during the encoding. Throwing here leaves load before the
    // discard, so the spool remains for a later run.
    this.#account.signal.throwIfAborted()
    const category = mode === 'note' ? 'notes' : 'docs'
    const history = this.#history()
    withHistory(() => {
      // A row that already exists keeps its contents.
      if (!history || history.get(id)) return
      history.add({
        ...BLANK_ENTRY,
        id,
        createdAt: at,
        category,
        mode,
        outcome: 'failed',
        speechSec: speechSeconds(pcm.length),
        failure: 'interrupted',
      })
      if (this.#ports.settings().saveAudio) history.saveClip(id, clip)
    })
    console.log(`[Dictation] recovered an interrupted dictation bytes=${pcm.length}`)
    return this.enqueue({
      id,
      clip,
      mode: mode === 'note' ? mode : 'dictate',
      category,
      at,
      reason: 'interrupted',
    })
  }

  #schedule(): void {
    if (this.#timer || this.#items.size === 0 || this.#account.signal.aborted) return
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      void this.drainQueue()
    }, RETRY_MS)
  }

  async #drain(): Promise<void> {
    // A map iterator is live: items queued during the loop are still visited, and removing the
    // current one doesn't disturb it.
    for (const item of this.#items.values()) {
      if (Date.now() < (item.notBefore ?? 0)) continue
      try {
        await this.#deliver(item)
      } catch (error) {
        // A refusal such as 400 sets only this clip aside for an hour. Anything else, such as 503,
        // 429 or a lost connection, would probably hit the next clip too, so the drain ends and
        // the timer tries again.
        if (!isRefusal(error)) return
        item.notBefore = Date.now() + REFUSED_RETRY_MS
      }
    }
  }

  async #deliver(item: OfflineQueueItem): Promise<void> {
    const { api, settings, notice } = this.#ports
    const { signal, lexicon } = this.#account
    signal.throwIfAborted()
    // cancelled, and its row deleted since: the recording is not sent anywhere
    if (item.dest === 'history' && this.#account.history?.get(item.id) === null) return this.#remove(item)
    const { text: heard, languages } = await api.transcribe(item.clip, settings().languageHints, signal)
    const raw = heard.trim()
    // Checked again after the request, so that an account that ended meanwhile gets no note.
    signal.throwIfAborted()
    const known = cleanupContextFor(item.category, settings(), lexicon.current)
    const context = { ...known, languages, style: undefined }
    const text = cleanForInsert(raw, context)
    const becomesNote = item.dest !== 'history'
    // When nothing was heard there is no note, the row's outcome becomes "empty" and the item is
    // still removed. If saving throws, the item stays queued.
    const noteId = becomesNote && text ? await this.#account.inbox.saveNote(text) : null
    if (becomesNote && text) notice(item.reason === 'interrupted' ? 'interruptedSaved' : 'offlineSaved')

    withHistory(() =>
      this.#history()?.update(item.id, {
        // what was heard while it was spoken is better than nothing
        ...(text && { raw, text }),
        retranscribedAt: Date.now(),
        ...(becomesNote && { outcome: text ? 'savedToNotes' : 'empty', words: countWords(text) }),
        ...(noteId && { noteId }),
      }),
    )
    await this.#remove(item)
  }

  async #remove(item: OfflineQueueItem): Promise<void> {
    // A failed delete is only logged. The item leaves memory anyway, so this run doesn't deliver
    // it again.
    await this.#store
      .remove(item.id)
      .catch(error => console.warn('[Dictation] offline queue remove failed', error))
    this.#items.delete(item.id)
    this.#ports.onQueueChanged()
  }

  /**
   * Null while history is switched off, so no row is added or updated. The check for a deleted row
   * in #deliver asks the account directly and doesn't depend on that setting.
   */
  #history() {
    return this.#ports.settings().historyEnabled ? this.#account.history : null
  }
}
