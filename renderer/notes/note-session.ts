import { createStore } from 'zustand'
import type { NoteDetail, NoteSuggestionChip } from '../../common/memory/notes.ts'
import { showToast } from '../kit/toast.ts'
import { MemoryApi } from '../memory/client/api.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'
import type { NoteEditorHandle } from './editor/NoteEditor.tsx'
import type { NoteAutosaveQueue, SaveEvent, SaveFailure } from './saving/autosave-queue.ts'
import { draftFromNote, draftKey, edited, type NoteDraft, newNoteDraft, rebased } from './saving/draft.ts'

type NoteSaveStatus = 'idle' | 'saving' | 'saved' | SaveFailure

interface SessionState {
  draft: NoteDraft | null
  /** As last loaded or saved. */
  detail: NoteDetail | null
  /** Grows whenever the editor must start over from the draft. */
  version: number
  /** Whether that editor takes the caret. */
  autoFocus: boolean
  status: NoteSaveStatus
  deleted: { undoToken: string; noteId: string } | null
  decidingChip: string | null
}

/** The note that is open on the notes page. What was typed goes to the queue before anything replaces it. */
export class NoteSession {
  readonly store = createStore<SessionState>(() => ({
    draft: null,
    detail: null,
    version: 0,
    autoFocus: false,
    status: 'idle',
    deleted: null,
    decidingChip: null,
  }))
  readonly editor: { current: NoteEditorHandle | null } = { current: null }
  readonly #queue: NoteAutosaveQueue
  /** The note that was asked for last; the response for any other is dropped. */
  #loading: string | null = null

  constructor(queue: NoteAutosaveQueue) {
    this.#queue = queue
  }

  /** Follows the saves until the returned function is called. */
  connect(): () => void {
    const unsubscribe = this.#queue.subscribe((key, event) => this.#onSave(key, event))
    return () => {
      unsubscribe()
      void this.flush()
    }
  }

  flush(): Promise<void> {
    return this.#queue.flush()
  }

  edit(change: Partial<NoteDraft>, delayMs: number): void {
    const { draft: before, status } = this.store.getState()
    if (!before) return
    const draft = edited(before, change)
    this.store.setState({ draft, status: status === 'saved' ? 'idle' : status })
    this.#queue.schedule(draft, delayMs)
  }

  async open(id: string, autoFocus = false): Promise<void> {
    if (this.#loading === id) return
    if (this.#draft?.id === id) {
      this.#loading = null
      if (autoFocus) this.editor.current?.focus()
      return
    }
    this.#loading = id
    await this.flush()
    const result = await MemoryApi.noteGet(id)
    if (this.#loading !== id) return
    this.#loading = null
    const detail = (result.success && result.data) || null
    const unsaved = this.#queue.unsaved(id)
    this.#show(unsaved?.draft ?? (detail && draftFromNote(detail)), detail, {
      autoFocus,
      status: unsaved?.failure ?? 'idle',
    })
  }

  /** At once, so that the next key already lands in it. Nothing is sent before the first edit. */
  openNew(projectId: string | null): void {
    this.#loading = null
    void this.flush()
    // a note that was too large for its first save is in no list: this is the way back to it
    const refused = this.#queue.neverStored().find(draft => draft.localKey !== this.#draft?.localKey)
    this.#show(refused ?? newNoteDraft(projectId), null, {
      autoFocus: true,
      status: refused ? 'tooLarge' : 'idle',
    })
    select(null)
  }

  /** Takes over changes from elsewhere. */
  async refresh(): Promise<void> {
    const draft = this.#draft
    if (!draft?.id || this.#queue.unsaved(draft.id) || this.store.getState().decidingChip) return
    const result = await MemoryApi.noteGet(draft.id)
    if (result.success && result.data) this.#adopt(result.data, draft)
  }

  async delete(): Promise<void> {
    const { draft, version } = this.store.getState()
    if (!draft) return
    if (!draft.id) this.#queue.forget(draftKey(draft))
    // a first save that is under way gives it an id after all
    await this.#queue.flush()
    const isStillOpen = () => this.store.getState().version === version
    const noteId = isStillOpen() ? this.#draft?.id : draft.id
    if (noteId) {
      const result = await MemoryApi.deleteNote(noteId)
      if (!result.success) return showToast(translateNow('failures.save'), 'error')
      this.#queue.forget(noteId)
      const undoToken = result.data?.undoToken
      this.store.setState({ deleted: undoToken ? { undoToken, noteId } : null })
    }
    if (!isStillOpen()) return
    this.#show(null, null)
    select(null)
  }

  async undoDelete(): Promise<void> {
    const { deleted } = this.store.getState()
    if (!deleted) return
    const result = await MemoryApi.undo({ undoToken: deleted.undoToken })
    this.store.setState({ deleted: null })
    if (result.success && result.data) select(deleted.noteId)
    else showToast(translateNow('failures.save'), 'error')
  }

  async decide(chip: NoteSuggestionChip, accept: boolean): Promise<void> {
    const noteId = this.#draft?.id
    if (!noteId || this.store.getState().decidingChip) return
    this.store.setState({ decidingChip: chip.id })
    await this.flush()
    const draft = this.#draft
    const isBlocked = accept && this.#queue.unsaved(noteId)
    const result = isBlocked
      ? null
      : await MemoryApi.noteSuggestionDecide({ noteId, chipId: chip.id, accept })
    if (result?.success && result.data) this.#adopt(result.data, draft, true)
    else showToast(translateNow('notesFeature.suggest.failed'), 'error')
    this.store.setState({ decidingChip: null })
    // for what came from elsewhere meanwhile
    void this.refresh()
  }

  get #draft(): NoteDraft | null {
    return this.store.getState().draft
  }

  /** Replaces the text only if nothing was typed or saved since the request for `detail` went out. */
  #adopt(detail: NoteDetail, requestedAt: NoteDraft | null, isOwnEdit = false): void {
    const draft = this.#draft
    if (draft?.id !== detail.id) return
    const isIdle = draft === requestedAt && !this.#queue.unsaved(detail.id)
    if (!isIdle || draft.baseUpdatedAt === detail.updatedAt) return this.store.setState({ detail })
    // a new pin or title is no reason to read a long text again
    if (draft.markdown !== detail.markdown) this.editor.current?.update(detail.markdown, isOwnEdit)
    this.store.setState({ detail, draft: draftFromNote(detail) })
  }

  #show(draft: NoteDraft | null, detail: NoteDetail | null, options: Partial<SessionState> = {}): void {
    const { status = 'idle', autoFocus = false } = options
    this.store.setState(({ version }) => ({ draft, detail, status, autoFocus, version: version + 1 }))
  }

  #onSave(key: string, event: SaveEvent): void {
    const draft = this.#draft
    if (!draft || draftKey(draft) !== key) return
    if (event.type === 'outdated') {
      this.store.setState({ status: 'idle' })
      return void this.refresh()
    }
    if (event.type !== 'saved')
      return this.store.setState({ status: event.type === 'start' ? 'saving' : event.failure })
    const { note } = event
    const status = this.#queue.unsaved(note.id) ? 'saving' : 'saved'
    this.store.setState({ draft: rebased(draft, note), detail: note, status })
    // unless another note was chosen meanwhile
    if (useMeetingStore.getState().selectedNoteId === (draft.id ?? null)) select(note.id)
  }
}

function select(selectedNoteId: string | null): void {
  useMeetingStore.setState({ selectedNoteId })
}
