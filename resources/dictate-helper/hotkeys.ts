import type { DictationHelperEvent, HelperBindingEntry } from '../../common/dictation/helper-protocol.ts'
import { HOTKEY_TAP_MS, SHORTCUT_MS } from '../../common/dictation/keys/key-capture.ts'
import { modifierOfKey } from '../../common/dictation/keys/key-codes.ts'

/**
 * Tells bindings from the stream of all keys. Modifiers are also parts of other programs' shortcuts, so one that
 * toggles counts only when it is released, or held for a while, without another key in between.
 */
export class Hotkeys {
  bindings: HelperBindingEntry[] = []
  /** When a key or button last may have moved the caret. Nobody knows what was pressed before we listened. */
  caretMovedAt = Date.now()
  /** Hears of those that may have moved it inside the window. */
  onOther: () => void = () => {}
  readonly #emit: (event: DictationHelperEvent) => void
  readonly #held = new Set<number>()
  /** Nothing but modifiers going down has happened since the first of them did. */
  #clean = true
  #armed: { binding: HelperBindingEntry; since: number } | undefined
  #active: { binding: HelperBindingEntry; since: number } | undefined
  #lastTap = { code: -1, at: 0 }
  #lastDownAt = 0

  constructor(emit: (event: DictationHelperEvent) => void) {
    this.#emit = emit
  }

  /** Sorted, as the bindings have them. */
  get modifiers(): string[] {
    return [...new Set([...this.#held].flatMap(code => modifierOfKey(code, 'darwin') ?? []))].sort()
  }

  get isArmed(): boolean {
    return this.#armed !== undefined
  }

  matchesModifiers(binding: HelperBindingEntry): boolean {
    // Escape cancels also while the dictation key is held
    const cancelsHeld =
      binding.action === 'cancel' && this.#active !== undefined && !binding.modifiers?.length
    return cancelsHeld || String(binding.modifiers ?? []) === String(this.modifiers)
  }

  keyDown(code: number, t: number): void {
    if (modifierOfKey(code, 'darwin')) return this.#modifierDown(code, t)
    this.#otherDown(
      this.bindings.find(
        each => each.type === 'combo' && each.keyCode === code && this.matchesModifiers(each),
      ),
      t,
    )
  }

  keyUp(code: number, t: number): void {
    const name = modifierOfKey(code, 'darwin')
    const ends = (binding: HelperBindingEntry) =>
      binding.keyCode === code ||
      (binding.type === 'chord' && name !== undefined && binding.modifiers?.includes(name))
    if (this.#armed && ends(this.#armed.binding)) this.#tap(this.#armed.binding, t)
    if (this.#active && ends(this.#active.binding)) this.#release(t)
    if (!this.#held.delete(code)) return
    const tapped = this.#clean && this.#held.size === 0 && t - this.#lastDownAt <= HOTKEY_TAP_MS
    this.#lastTap = { code: tapped ? code : -1, at: t }
    this.#armed = undefined
    this.#clean = false
  }

  buttonDown(button: number, t: number, movesCaret = true): void {
    this.#otherDown(
      this.bindings.find(each => each.type === 'mouse' && each.button === button),
      t,
      movesCaret,
    )
  }

  buttonUp(button: number, t: number): void {
    if (this.#active?.binding.button === button) this.#release(t)
  }

  /** Releases were missed, as when the user switched to a text console. */
  forgetHeld(t: number): void {
    this.#armed = undefined
    for (const code of [...this.#held]) this.keyUp(code, t)
  }

  /** The armed modifier is held on, so somebody speaks meanwhile. */
  startHeld(): void {
    const armed = this.#armed
    this.#armed = undefined
    if (armed) this.#press(armed.binding, armed.since)
  }

  #modifierDown(code: number, t: number): void {
    if (this.#held.has(code)) return
    if (this.#active?.binding.style === 'toggle') this.#discardShortcut(t)
    if (this.#held.size === 0) this.#clean = true
    this.#held.add(code)
    this.#lastDownAt = t
    this.#armed = undefined
    if (!this.#clean) return
    const own = (type: string) => this.bindings.find(each => each.type === type && each.keyCode === code)
    const twice = this.#lastTap.code === code && t - this.#lastTap.at <= HOTKEY_TAP_MS
    const binding =
      this.#held.size === 1
        ? (twice && own('doubleTap')) || own('modifier')
        : this.bindings.find(each => each.type === 'chord' && this.matchesModifiers(each))
    if (binding?.type === 'doubleTap') this.#clean = false
    if (binding?.style === 'toggle' && binding.type !== 'doubleTap') this.#armed = { binding, since: t }
    else if (binding) this.#press(binding, t)
  }

  #otherDown(binding: HelperBindingEntry | undefined, t: number, movesCaret = true): void {
    this.#clean = false
    this.#armed = undefined
    this.#lastTap.code = -1
    if (!binding && movesCaret) {
      this.caretMovedAt = t
      // with Alt or the Windows key the user goes to another window
      if (!this.modifiers.some(name => name === 'option' || name === 'command')) this.onOther()
    }
    const isOwnKey = binding?.action === 'cancel' || (binding && this.#active?.binding.style !== 'toggle')
    if (!isOwnKey) this.#discardShortcut(t)
    if (binding && (this.#active || binding.style === 'toggle')) this.#tap(binding, t)
    else if (binding) this.#press(binding, t)
  }

  /** What began with a modifier was the beginning of another program's shortcut. */
  #discardShortcut(t: number): void {
    if (!this.#active || t - this.#active.since >= SHORTCUT_MS) return
    if (!['modifier', 'chord'].includes(this.#active.binding.type)) return
    this.#emit({ evt: 'cancel', reason: 'otherKey' })
    this.#release(t)
  }

  #tap({ action }: HelperBindingEntry, t: number): void {
    this.#emit({ evt: 'keyDown', t, action })
    this.#emit({ evt: 'keyUp', t, action })
  }

  #press(binding: HelperBindingEntry, t: number): void {
    this.#active = { binding, since: t }
    this.#emit({ evt: 'keyDown', t, action: binding.action })
  }

  #release(t: number): void {
    if (this.#active) this.#emit({ evt: 'keyUp', t, action: this.#active.binding.action })
    this.#active = undefined
  }
}
