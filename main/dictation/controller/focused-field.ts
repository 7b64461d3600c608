/*
 * Holds the latest accepted snapshot of the focused field and derives from it what text cleanup
 * and speech recognition may know about the place. Snapshots come in through `tell`. Text around
 * the caret goes out only by way of `#usable`, which checks the mode, the secure flag and the
 * settings. The map of last pastes belongs to the caller, so a paste remembered after one
 * dictation can be matched by a later one that shares the map.
 */
import { HOUR_MS } from '../../../common/clock.ts'
import { appCategoryOf } from '../../../common/dictation/context/app-category.ts'
import { surroundingTextToSend } from '../../../common/dictation/context/sensitive-text.ts'
import { BEFORE_CARET_CHARS, type FocusedContext } from '../../../common/dictation/helper-protocol.ts'
import type { Lexicon } from '../../../common/dictation/lexicon.ts'
import { type DictationSettings, styleFor } from '../../../common/dictation/settings.ts'
import { continuesOwnPaste } from '../../../common/dictation/text/insertion-point.ts'
import type { CleanupContext } from '../../../common/dictation/text/pipeline.ts'
import { isTechnical } from '../../../common/dictation/text/word-lists.ts'
import type { AppCategory, DictationMode } from '../../../common/dictation/types.ts'

const REMEMBERED_FIELDS = 32
const OWN_PASTE_MS = 6 * HOUR_MS

export function cleanupContextFor(
  category: AppCategory,
  settings: DictationSettings,
  lexicon: Lexicon,
): CleanupContext {
  // Latin names stay off in a technical category, even when the setting is on.
  return {
    category,
    dictionary: lexicon.entries,
    snippets: lexicon.snippets,
    style: styleFor(category, settings.styles),
    latinNames: settings.latinNames && !isTechnical(category),
  }
}

/** What we last pasted into each field. */
export type LastPastes = Map<string, { text: string; at: number; finished: boolean }>

/** The field that is dictated into. */
export class FocusedField {
  readonly #settings: () => DictationSettings
  readonly #lastPastes: LastPastes
  #context: FocusedContext | null = null

  constructor(settings: () => DictationSettings, lastPastes: LastPastes) {
    this.#settings = settings
    this.#lastPastes = lastPastes
  }

  get context(): FocusedContext | null {
    return this.#context
  }

  /** While somebody speaks, the caret may be put elsewhere, but once a window has the focus, no other gets the text. */
  tell(context: FocusedContext): void {
    // Until a focused snapshot is stored, the new one is compared with itself and so accepted.
    // After that both window and bundle id must match: with window 7 stored as focused, a snapshot
    // of window 9 is ignored and the old one stays.
    const { window, bundleId } = this.#context?.focused ? this.#context : context
    if (context.window === window && context.bundleId === bundleId) this.#context = context
  }

  category(mode: DictationMode): AppCategory {
    // A note isn't typed anywhere, so the focused program has no say in its category.
    return mode === 'note' ? 'notes' : appCategoryOf(this.context ?? {})
  }

  cleanupContext(mode: DictationMode, lexicon: Lexicon): CleanupContext {
    const before = this.#before(mode)
    const { replaced, after } = this.#usable(mode) ?? {}
    const last = this.#lastPastes.get(this.#key())
    // A paste counts up to and including six hours after it was made. Beyond that, text that
    // happens to match is treated as somebody else's.
    const ownPaste =
      !!last && Date.now() - last.at <= OWN_PASTE_MS && continuesOwnPaste(before, last.text, last.finished)
    return {
      ...cleanupContextFor(this.category(mode), this.#settings(), lexicon),
      before,
      ownPaste,
      replaced,
      after,
    }
  }

  /** The text before the caret, where it may leave the computer. */
  sendBefore(mode: DictationMode): string | undefined {
    const before = this.#before(mode)
    // Undefined for notes, commands, secure fields, an empty start of the field, or when
    // surrounding text is switched off, because `#before` has already applied those checks.
    if (!before || !this.context) return undefined
    return surroundingTextToSend(before, { ...this.context, category: this.category(mode) })
  }

  rememberPaste(text: string, finished: boolean): void {
    if (!this.context) return
    this.#lastPastes.set(this.#key(), { text, at: Date.now(), finished })
    // A Map lists its keys in the order they were first added, so the first is the one to drop. A
    // call adds at most one key, so deleting one is enough: the 33rd field pushes out the first.
    const [oldest = ''] = this.#lastPastes.keys()
    if (this.#lastPastes.size > REMEMBERED_FIELDS) this.#lastPastes.delete(oldest)
  }

  #usable(mode: DictationMode): FocusedContext | null {
    const { context } = this
    const usable = mode === 'dictate' && context && !context.secure && this.#settings().useSurroundingText
    return usable ? context : null
  }

  #before(mode: DictationMode): string | undefined {
    // The cut keeps the end of the text, which is nearest to the caret. An empty string becomes
    // undefined, so callers have one case for "nothing before".
    return this.#usable(mode)?.before.slice(-BEFORE_CARET_CHARS) || undefined
  }

  #key(): string {
    // The window isn't part of the key, so two windows of one program on the same host share an
    // entry. Program "editor" without a host gives "editor|".
    const { bundleId, processName, appName, host } = this.context ?? {}
    return `${bundleId ?? processName ?? appName ?? ''}|${host ?? ''}`
  }
}
