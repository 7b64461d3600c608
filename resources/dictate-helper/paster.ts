import { setTimeout as sleep } from 'node:timers/promises'
import type { InsertFailure } from '../../common/dictation/types.ts'
import { EVENT, sameClient, type XConnection } from '../../platform/x11/connection.ts'
import { Selection, type SelectionContent } from '../../platform/x11/selection.ts'
import { bindLibrary, xlib } from '../../platform/x11/xlib.ts'
import { type ActiveApp, activeApp, activeWindow } from './active-app.ts'
import type { Keyboard } from './keyboard.ts'

const xfixes = bindLibrary('libXfixes.so.3', {
  XFixesQueryExtension: 'int(void*, _Out_ int*, _Out_ int*)',
  XFixesSelectSelectionInput: 'void(void*, ulong, ulong, ulong)',
})

type PasteResult = 'pasted' | 'unverified' | InsertFailure
interface Paste {
  text: string
  /** Undefined for a terminal, and where nothing tells what has the focus. */
  isField: boolean | undefined
}

/** The application gives up after three seconds. */
const ANSWER_MS = 2700
const MODIFIER_WAIT_MS = 1200
const FETCH_WAIT_MS = 1200
/** A program that copied something pastes that until it has noticed the new clipboard. */
const NOTICE_MS = 250
/** With less time left, a program that takes the text would be called one that has no field. */
const MIN_FETCH_MS = 250
/** Programs fetch the text more than once, and a busy one takes its time in between. */
const QUIET_MS = 500
const NEVER_FETCHED_MS = 10_000
const HOLD_CHECK_MS = 600_000
/** Some programs fetch by a second connection, which can't be told from a clipboard manager. */
const OTHER_MS = 500
const OWNER_CHANGED = 1

/** Types a text by pasting it, and gives the user's clipboard back. */
export class Paster {
  readonly #x: XConnection
  readonly #keyboard: Keyboard
  readonly #clipboard: Selection
  /** Terminals paste this one. */
  readonly #primary: Selection
  /** Copies that are still current. */
  readonly #saved = new Map<Selection, Promise<SelectionContent | null>>()
  /** What the user had there, while a dictated text stands in its place. */
  readonly #replaced = new Map<Selection, SelectionContent>()
  #giveBackTimer: NodeJS.Timeout | undefined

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
    await Promise.all([this.#save(this.#clipboard), this.#save(this.#primary)])
  }

  /** The text last selected in that program, which may no longer be selected. */
  async lastSelected(app: ActiveApp): Promise<string | null> {
    return sameClient(this.#primary.owner(), app.window) ? this.#primary.readText() : null
  }

  /** `isHere` tells whether the caret is still where the text belongs. */
  async paste(
    signal: AbortSignal,
    isHere: (window: number) => Promise<boolean>,
    decide: (app: ActiveApp) => Promise<Paste | InsertFailure>,
  ): Promise<PasteResult> {
    const deadline = Date.now() + ANSWER_MS
    // with a modifier held, the paste keys would mean something else
    for (const until = Date.now() + MODIFIER_WAIT_MS; this.#keyboard.hasModifierDown(); await sleep(5)) {
      if (Date.now() > until) return 'keyHeld'
    }
    const app = activeApp(this.#x)
    const obstacle = async () => {
      if (!app.window || activeWindow(this.#x) !== app.window) return 'noField'
      if (this.#keyboard.hasModifierDown()) return 'keyHeld'
      // last, since the user may type or click until the very moment
      return (await isHere(app.window)) ? null : 'noField'
    }
    const saving = this.prepare()
    const decision = await decide(app)
    if (typeof decision === 'string') return decision
    const { text, isField } = decision
    await Promise.race([saving, sleep(deadline - FETCH_WAIT_MS - Date.now())])
    const copied = await this.#savedSoFar(this.#clipboard)
    if (!copied || deadline - Date.now() < MIN_FETCH_MS) return 'clipboardBusy'
    signal.throwIfAborted()
    const inTheWay = await obstacle()
    if (inTheWay) return inTheWay

    clearTimeout(this.#giveBackTimer)
    this.#replaced.set(this.#clipboard, copied)
    // a program drops its selection when it loses the primary one, and the text is to replace that selection; but
    // what may be a terminal would paste the selection itself
    const keepsSelection = isField && sameClient(this.#primary.owner(), app.window)
    if (keepsSelection) this.#replaced.delete(this.#primary)
    else this.#replaced.set(this.#primary, (await this.#savedSoFar(this.#primary)) ?? new Map())
    const noticeMs = sameClient(this.#clipboard.owner(), app.window) ? NOTICE_MS : 0
    for (const selection of this.#replaced.keys()) selection.offerText(text)
    const fetched = await this.#pressAndWait(app.window, {
      noticeMs,
      timeoutMs: deadline - Date.now(),
      // what tells of its fields fetches by itself
      othersCount: isField === undefined,
      obstacle,
    })
    if (fetched === 'keyHeld' || fetched === 'noField') {
      this.giveBack()
      return fetched
    }
    if (fetched !== 'target') {
      // the keys may still be on their way to a program that hangs: it must not get the old content then
      this.#replaced.delete(this.#primary)
      this.#giveBackIn(NEVER_FETCHED_MS)
    }
    if (fetched === 'nobody') return 'noField'
    return fetched === 'target' ? 'pasted' : 'unverified'
  }

  /** A clipboard manager fetches every new text, which proves nothing. */
  #pressAndWait(
    target: number,
    {
      noticeMs,
      timeoutMs,
      othersCount,
      obstacle,
    }: {
      noticeMs: number
      timeoutMs: number
      othersCount: boolean
      obstacle: () => Promise<'keyHeld' | 'noField' | null>
    },
  ): Promise<'target' | 'another' | 'nobody' | 'keyHeld' | 'noField'> {
    return new Promise(resolve => {
      const noticed = Promise.withResolvers<void>()
      let hasText = false
      let other = false
      let isPressed = false
      const timer = setTimeout(() => resolve(other ? 'another' : 'nobody'), timeoutMs)
      for (const selection of this.#replaced.keys()) {
        selection.onRequest = (requestor, gotContent) => {
          if (!sameClient(requestor, target)) {
            if (!gotContent || !othersCount || !isPressed) return
            other = true
            setTimeout(resolve, OTHER_MS, 'another')
            return
          }
          noticed.resolve()
          hasText ||= gotContent
          // a busy program may take long from asking what there is to fetching it
          if (!hasText) return
          this.#giveBackIn(QUIET_MS)
          clearTimeout(timer)
          resolve('target')
        }
      }
      void Promise.race([noticed.promise, sleep(noticeMs)])
        .then(obstacle)
        .then(found => {
          if (!found) {
            isPressed = true
            return this.#keyboard.pressPaste()
          }
          clearTimeout(timer)
          resolve(found)
        })
    })
  }

  #giveBackIn(delayMs: number): void {
    clearTimeout(this.#giveBackTimer)
    this.#giveBackTimer = setTimeout(() => this.giveBack(), delayMs)
  }

  giveBack(): void {
    clearTimeout(this.#giveBackTimer)
    for (const [selection, content] of this.#replaced) if (selection.isOurs()) selection.offer(content)
    this.#replaced.clear()
    this.#x.call(xlib.XSync, 0)
  }

  /** Resolves when somebody else has the clipboard. X keeps it only as long as its owner runs. */
  async holdClipboard(): Promise<void> {
    this.giveBack()
    while (this.#clipboard.isOurs()) {
      await this.#x.nextEvent(({ type }) => type === EVENT.selectionClear, HOLD_CHECK_MS)
    }
  }

  #save(selection: Selection): Promise<SelectionContent | null> {
    const replaced = selection.isOurs() && this.#replaced.get(selection)
    if (replaced) return Promise.resolve(replaced)
    const known = this.#saved.get(selection)
    if (known) return known
    const reading = selection.readAll()
    this.#saved.set(selection, reading)
    // an owner that was busy is asked again
    void reading.then(
      content => content ?? (this.#saved.get(selection) === reading && this.#saved.delete(selection)),
    )
    return reading
  }

  #savedSoFar(selection: Selection): Promise<SelectionContent | null> {
    return Promise.race([this.#save(selection), sleep(0, null)])
  }
}
