import { setTimeout as sleep } from 'node:timers/promises'
import { appCategoryOf } from '../../common/dictation/context/app-category.ts'
import type { InsertFailure } from '../../common/dictation/types.ts'
import { sameClient, type XConnection } from '../../platform/x11/connection.ts'
import { Selection, type SelectionContent } from '../../platform/x11/selection.ts'
import { bindLibrary, xlib } from '../../platform/x11/xlib.ts'
import { type ActiveApp, activeApp } from './active-app.ts'
import type { Keyboard } from './keyboard.ts'

const xfixes = bindLibrary('libXfixes.so.3', {
  XFixesQueryExtension: 'int(void*, _Out_ int*, _Out_ int*)',
  XFixesSelectSelectionInput: 'void(void*, ulong, ulong, ulong)',
})

type PasteResult = 'pasted' | 'unverified' | InsertFailure
/** "doubtful": what has the focus says that it takes no text. */
type Verdict = 'ok' | 'doubtful' | InsertFailure

const MODIFIER_WAIT_MS = 1200
const FETCH_WAIT_MS = 1200
/** Some programs fetch the text more than once. */
const RESTORE_AFTER_MS = 150
const OWNER_CHANGED = 1

/** Types a text by pasting it, and puts the user's clipboard back. */
export class Paster {
  readonly #x: XConnection
  readonly #keyboard: Keyboard
  readonly #clipboard: Selection
  /** Terminals paste this one. */
  readonly #primary: Selection
  /** Copies that are still current. */
  readonly #saved = new Map<Selection, Promise<SelectionContent>>()
  #restored: Promise<unknown> = Promise.resolve()

  constructor(x: XConnection, keyboard: Keyboard) {
    this.#x = x
    this.#keyboard = keyboard
    this.#clipboard = new Selection(x, 'CLIPBOARD')
    this.#primary = new Selection(x, 'PRIMARY')
    const firstEvent = [0]
    x.call(xfixes.XFixesQueryExtension, firstEvent, [0])
    for (const selection of [this.#clipboard, this.#primary]) {
      x.call(xfixes.XFixesSelectSelectionInput, x.root, selection.atom, OWNER_CHANGED)
      x.listen(
        ({ type, fields }) =>
          type === firstEvent[0] && fields[3] === selection.atom && this.#saved.delete(selection),
      )
    }
  }

  /** Copies the clipboard while the user is still speaking: a picture takes its time. */
  async prepare(): Promise<void> {
    await this.#restored
    await Promise.all([this.#save(this.#clipboard), this.#save(this.#primary)])
  }

  /** For programs that tell nothing about their fields. */
  async selectionOf(app: ActiveApp): Promise<string | null> {
    return sameClient(this.#primary.owner(), app.window) ? this.#primary.readText() : null
  }

  async paste(
    text: string,
    signal: AbortSignal,
    judge: (app: ActiveApp) => Promise<Verdict>,
  ): Promise<PasteResult> {
    // with a modifier held, the paste keys would mean something else
    for (const until = Date.now() + MODIFIER_WAIT_MS; this.#keyboard.hasModifierDown(); await sleep(5)) {
      if (Date.now() > until) return 'notInserted'
    }
    await this.#restored
    const app = activeApp(this.#x)
    // a program drops its selection when it loses the primary one, and the text is to replace that selection
    const keepsSelection = sameClient(this.#primary.owner(), app.window) && appCategoryOf(app) !== 'terminal'
    const selections = keepsSelection ? [this.#clipboard] : [this.#clipboard, this.#primary]
    const [verdict, saved] = await Promise.all([
      judge(app),
      Promise.all(selections.map(each => this.#save(each))),
    ])
    signal.throwIfAborted()
    if (verdict !== 'ok' && verdict !== 'doubtful') return verdict
    if (!app.window || activeApp(this.#x).window !== app.window) return 'noField'

    for (const selection of selections) selection.offerText(text)
    const fetched = await this.#pressAndWait(selections, app.window)
    const result =
      fetched === 'nobody'
        ? 'noField'
        : verdict === 'doubtful'
          ? 'notInserted'
          : fetched === 'target'
            ? 'pasted'
            : 'unverified'
    this.#restored = sleep(RESTORE_AFTER_MS).then(() => {
      for (const [index, selection] of selections.entries())
        if (selection.isOurs()) selection.offer(saved[index]!)
      this.#x.call(xlib.XSync, 0)
    })
    // after a failure the application puts the text on the clipboard, which restoring must not undo
    if (result === 'noField' || result === 'notInserted') await this.#restored
    return result
  }

  /** A clipboard manager fetches every new text, which proves nothing. */
  #pressAndWait(selections: Selection[], target: number): Promise<'target' | 'another' | 'nobody'> {
    return new Promise(resolve => {
      let other = false
      const timer = setTimeout(() => resolve(other ? 'another' : 'nobody'), FETCH_WAIT_MS)
      for (const selection of selections) {
        selection.onFetched = requestor => {
          other = true
          if (!sameClient(requestor, target)) return
          clearTimeout(timer)
          resolve('target')
        }
      }
      this.#keyboard.pressPaste()
    })
  }

  #save(selection: Selection): Promise<SelectionContent> {
    const content = this.#saved.get(selection) ?? selection.readAll()
    this.#saved.set(selection, content)
    return content
  }
}
