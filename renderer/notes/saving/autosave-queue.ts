import type { IpcResult } from '../../../bridge/contract.ts'
import type { NoteDetail } from '../../../common/memory/notes.ts'
import { resultOf } from '../../bridge/result.ts'
import { draftKey, type NoteDraft, rebased } from './draft.ts'

const RETRY_MS = 5_000
/** Whoever types without a pause loses no more than this to a crash. */
const LONGEST_WAIT_MS = 2_000

export type SaveFailure = 'error' | 'tooLarge'

export type SaveEvent =
  | { type: 'start' }
  | { type: 'saved'; note: NoteDetail }
  | { type: 'failed'; failure: SaveFailure }
  /** A later text of the same editor is stored already. */
  | { type: 'outdated' }

interface UnsavedDraft {
  draft: NoteDraft
  failure?: SaveFailure
}

interface QueueDeps {
  send(draft: NoteDraft): Promise<IpcResult<NoteDetail>>
  /** Gets all unsaved drafts whenever they change. */
  persist(drafts: NoteDraft[]): void
}

/** Holds every draft from its first edit until it is stored, and saves them one at a time. */
export class NoteAutosaveQueue {
  readonly #deps: QueueDeps
  readonly #unsaved: Map<string, UnsavedDraft>
  readonly #listeners = new Set<(key: string, event: SaveEvent) => void>()
  #debounce?: ReturnType<typeof setTimeout>
  #waitingSince: number | null = null
  #retry?: ReturnType<typeof setTimeout>
  #chain = Promise.resolve()
  #active = true

  constructor(deps: QueueDeps, drafts: NoteDraft[] = []) {
    this.#deps = deps
    this.#unsaved = new Map(drafts.map(draft => [draftKey(draft), { draft }]))
  }

  subscribe(listener: (key: string, event: SaveEvent) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** A draft that was too large gets one more try with each edit. */
  schedule(draft: NoteDraft, delayMs: number): void {
    this.#unsaved.set(draftKey(draft), { draft })
    this.#persist()
    clearTimeout(this.#debounce)
    this.#waitingSince ??= Date.now()
    const longest = Math.max(0, this.#waitingSince + LONGEST_WAIT_MS - Date.now())
    if (this.#active) this.#debounce = setTimeout(() => void this.flush(), Math.min(delayMs, longest))
  }

  flush(): Promise<void> {
    clearTimeout(this.#debounce)
    this.#waitingSince = null
    const pass = this.#chain.then(() => this.#pass())
    this.#chain = pass.catch(() => {})
    return pass
  }

  unsaved(key: string): UnsavedDraft | undefined {
    return this.#unsaved.get(key)
  }

  /** New notes that were refused as too large. */
  neverStored(): NoteDraft[] {
    return [...this.#unsaved.values()].flatMap(({ draft, failure }) =>
      failure === 'tooLarge' && !draft.id ? draft : [],
    )
  }

  forget(key: string): void {
    this.#unsaved.delete(key)
    this.#persist()
  }

  resume(): void {
    this.#active = true
    void this.flush()
  }

  /** Drafts are still kept, but none is sent. */
  pause(): void {
    this.#active = false
    clearTimeout(this.#debounce)
    clearTimeout(this.#retry)
  }

  async #pass(): Promise<void> {
    for (const key of [...this.#unsaved.keys()]) {
      const entry = this.#unsaved.get(key)
      if (this.#active && entry && entry.failure !== 'tooLarge') await this.#saveOne(key, entry)
    }
    clearTimeout(this.#retry)
    if (this.#active && [...this.#unsaved.values()].some(({ failure }) => failure === 'error'))
      this.#retry = setTimeout(() => void this.flush(), RETRY_MS)
  }

  async #saveOne(key: string, sent: UnsavedDraft): Promise<void> {
    this.#emit(key, { type: 'start' })
    const result = await resultOf(this.#deps.send(sent.draft))
    if (!result.success && result.error === 'note-outdated') {
      if (this.#unsaved.get(key) === sent) this.forget(key)
      return this.#emit(key, { type: 'outdated' })
    }
    if (!result.success) {
      sent.failure = result.error === 'note-too-large' ? 'tooLarge' : 'error'
      return this.#emit(key, { type: 'failed', failure: sent.failure })
    }
    const note = result.data as NoteDetail
    const latest = this.#unsaved.get(key)
    this.#unsaved.delete(key)
    // typed meanwhile: it must update this note, not create another or count as a conflict
    if (latest && latest !== sent) this.#unsaved.set(note.id, { draft: rebased(latest.draft, note) })
    this.#persist()
    this.#emit(key, { type: 'saved', note })
  }

  #persist(): void {
    this.#deps.persist([...this.#unsaved.values()].map(({ draft }) => draft))
  }

  #emit(key: string, event: SaveEvent): void {
    for (const listener of this.#listeners) listener(key, event)
  }
}
