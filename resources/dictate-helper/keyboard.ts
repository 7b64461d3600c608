import koffi from 'koffi'
import type { DictationHelperEvent, HelperBindingEntry } from '../../common/dictation/helper-protocol.ts'
import { modifierOfKey } from '../../common/dictation/keys/key-codes.ts'
import { EVENT, XConnection, type XEvent } from '../../platform/x11/connection.ts'
import { bindLibrary, copyOut, xlib } from '../../platform/x11/xlib.ts'
import { Hotkeys } from './hotkeys.ts'
import { F2, INSERT, labelOf, OTHER_KEYS, protocolCode, SHIFT_LEFT, xKeycode } from './key-symbols.ts'

const xi = bindLibrary('libXi.so.6', {
  XIQueryVersion: 'int(void*, _Inout_ int*, _Inout_ int*)',
  XISelectEvents: 'int(void*, ulong, void*, int)',
})
const xtest = bindLibrary('libXtst.so.6', { XTestFakeKeyEvent: 'int(void*, uint, int, ulong)' })
const EventMask = koffi.struct({ device: 'int', length: 'int', mask: 'uint8_t*' })

const RAW = { keyPress: 13, keyRelease: 14, buttonPress: 15, buttonRelease: 16 }
const ALL_MASTER_DEVICES = 1
const MODIFIER_MASKS: Record<string, number> = { shift: 1, control: 4, fn: 4, option: 8, command: 64 }
const HELD_MASK = 1 | 4 | 8 | 64 | 128
/** A grab must hold with Caps Lock and Num Lock too. */
const LOCK_MASKS = [0, 2, 16, 18]
const ANY_MODIFIER = 1 << 15
const ASYNC = 1
/** X counts the wheel's four directions as buttons, so its side buttons begin at 8; ours at 4. */
const WHEEL_BUTTONS = 4
const FIRST_SIDE_BUTTON = 8
const LAYOUTS = [0, 1, 2, 3]
const STALE_MS = 2000
/** Held this long, an armed modifier starts its dictation without waiting for the release. */
const HOLD_MS = 400

/** All keys and buttons of the desktop. Only those of a binding are reported, except while one is being recorded. */
export class Keyboard {
  readonly #x: XConnection
  /** A connection that holds a grab gets no raw events, so these have one of their own. */
  readonly #input = new XConnection()
  readonly #emit: (event: DictationHelperEvent) => void
  readonly #hotkeys: Hotkeys
  #bindings: HelperBindingEntry[] = []
  #recording = false
  #sessionActive = false
  #speaking = false
  #wasArmed = false
  #holdTimer: NodeJS.Timeout | undefined
  #grabbed = ''
  #lastEventAt = 0
  /** The key events that we sent ourselves and have yet to see. */
  readonly #sent: number[] = []

  constructor(x: XConnection, emit: (event: DictationHelperEvent) => void, onOther: () => void) {
    const input = this.#input
    this.#x = x
    this.#emit = emit
    this.#hotkeys = new Hotkeys(emit)
    this.#hotkeys.onOther = onOther
    if (input.call(xi.XIQueryVersion, [2], [2]) !== 0) throw new Error('The X server has no XInput 2.')
    this.#watch(Object.values(RAW))
    input.listen(event => this.#onEvent(event))
  }

  /** Leaves all keys to the other programs. */
  close(): void {
    this.#watch([])
    this.configure([])
  }

  #watch(types: number[]): void {
    const input = this.#input
    const mask = Buffer.alloc(4)
    mask.writeUInt32LE(types.reduce((bits, type) => bits | (1 << type), 0))
    const wanted = Buffer.alloc(koffi.sizeof(EventMask))
    koffi.encode(wanted, EventMask, {
      device: ALL_MASTER_DEVICES,
      length: mask.length,
      mask: koffi.address(mask),
    })
    input.call(xi.XISelectEvents, input.root, wanted, 1)
    input.call(xlib.XSync, 0)
  }

  configure(bindings: HelperBindingEntry[]): void {
    this.#bindings = bindings
    this.#update()
  }

  setRecording(on: boolean): void {
    this.#recording = on
    this.#update()
  }

  setSession(active: boolean, speaking: boolean): void {
    this.#sessionActive = active
    this.#speaking = speaking
    this.#update()
  }

  /** Keys that are still in the queue count too. */
  async caretMovedSince(t: number): Promise<boolean> {
    this.#input.call(xlib.XSync, 0)
    // by then the queue has been read
    await Promise.resolve()
    return this.#hotkeys.caretMovedAt >= t
  }

  hasModifierDown(): boolean {
    return (this.#x.pointer().mask & HELD_MASK) !== 0
  }

  /** Shift+Insert: terminals take Ctrl+V for a control character. */
  pressPaste(): void {
    this.#press(SHIFT_LEFT, INSERT)
  }

  /** Of a spreadsheet, with the caret at its end. */
  openCell(): void {
    this.#press(F2)
  }

  #press(...keysyms: number[]): void {
    const keycodes = keysyms.map(this.#keycodeOf)
    for (const [index, keycode] of [...keycodes, ...keycodes.toReversed()].entries()) {
      this.#sent.push(keycode)
      this.#x.call(xtest.XTestFakeKeyEvent, keycode, Number(index < keycodes.length), 0)
    }
  }

  /** In the first layout, unless that has no Latin letters ("ru,us") and another has one on this key. */
  #keysymOf(keycode: number): number {
    const input = this.#input
    const keysyms = LAYOUTS.map(layout => input.call(xlib.XkbKeycodeToKeysym, keycode, layout, 0))
    const latin = keysyms.find(each => each >= 0x61 && each <= 0x7a)
    return latin && input.call(xlib.XKeysymToKeycode, latin) === keycode ? latin : keysyms[0]
  }

  readonly #keycodeOf = (keysym: number): number => this.#x.call(xlib.XKeysymToKeycode, keysym)

  #onEvent({ type, raw }: XEvent): void {
    if (type !== EVENT.generic || !this.#input.call(xlib.XGetEventData, raw)) return
    const kind = raw.readInt32LE(36)
    const detail = copyOut(raw.readBigUInt64LE(48), 60).readInt32LE(56)
    this.#input.call(xlib.XFreeEventData, raw)
    if (kind === RAW.keyPress || kind === RAW.keyRelease) this.#onKey(detail, kind === RAW.keyPress)
    else this.#onButton(detail, kind === RAW.buttonPress)
    this.#reportArmed()
    this.#update()
  }

  /** After the key's own event, so that the microphone stays open for the dictation that it began. */
  #reportArmed(): void {
    const { isArmed } = this.#hotkeys
    if (isArmed === this.#wasArmed) return
    this.#wasArmed = isArmed
    this.#emit({ evt: 'armed', on: isArmed })
    clearTimeout(this.#holdTimer)
    if (isArmed) this.#holdTimer = setTimeout(() => this.#onHeld(), HOLD_MS)
  }

  #onHeld(): void {
    // a running dictation is stopped by the release, since this may still become a shortcut
    if (this.#speaking) this.#holdTimer = setTimeout(() => this.#onHeld(), HOLD_MS)
    else this.#hotkeys.startHeld()
    this.#reportArmed()
  }

  #onKey(keycode: number, down: boolean): void {
    if (this.#sent[0] === keycode) return void this.#sent.shift()
    const hotkeys = this.#hotkeys
    const t = Date.now()
    if (down && t - this.#lastEventAt > STALE_MS && hotkeys.modifiers.length > 0 && !this.hasModifierDown())
      hotkeys.forgetHeld(t)
    this.#lastEventAt = t
    const keysym = this.#keysymOf(keycode)
    // a binding may have been recorded while only the first layout was read
    const first = protocolCode(this.#input.call(xlib.XkbKeycodeToKeysym, keycode, 0, 0), keycode)
    const codes = [first, OTHER_KEYS + keycode, protocolCode(keysym, keycode)]
    const isBound = (code: number) =>
      this.#bindings.some(each => each.keyCode === code && hotkeys.matchesModifiers(each))
    const keyCode = codes.find(isBound) ?? codes[2]!
    if (down) hotkeys.keyDown(keyCode, t)
    // the bindings may have changed since it was pressed
    else for (const code of new Set(codes)) hotkeys.keyUp(code, t)

    if (!this.#recording) return
    if (modifierOfKey(keyCode, 'darwin'))
      this.#emit({ evt: 'recorded', key: { type: 'modifier', phase: 'flags', keyCode, down } })
    else if (down)
      this.#emit({
        evt: 'recorded',
        key: {
          type: 'combo',
          phase: 'down',
          keyCode,
          modifiers: hotkeys.modifiers,
          ...labelOf(keyCode, keysym),
        },
      })
  }

  #onButton(detail: number, down: boolean): void {
    const button = detail >= FIRST_SIDE_BUTTON ? detail - WHEEL_BUTTONS : 0
    const isWheel = detail >= FIRST_SIDE_BUTTON - WHEEL_BUTTONS && !button
    if (down) this.#hotkeys.buttonDown(button, Date.now(), !isWheel && !this.#isOnPill())
    else this.#hotkeys.buttonUp(button, Date.now())
    if (this.#recording && down && button)
      this.#emit({ evt: 'recorded', key: { type: 'mouse', phase: 'down', button } })
  }

  /** Its window belongs to the application's own process, and never takes the focus. */
  #isOnPill(): boolean {
    return this.#x.numbers(this.#x.pointer().window, '_NET_WM_PID')[0] === process.ppid
  }

  /**
   * Keeps the keys of a binding from the focused application. X doesn't tell the left Ctrl from the right, so a
   * key is grabbed only while its own modifiers are down.
   */
  #update(): void {
    const x = this.#x
    const hotkeys = this.#hotkeys
    hotkeys.bindings = this.#recording
      ? []
      : this.#bindings.filter(each => each.action !== 'cancel' || this.#sessionActive)
    const wanted = hotkeys.bindings.filter(
      each => each.type === 'mouse' || (each.type === 'combo' && hotkeys.matchesModifiers(each)),
    )
    const held = hotkeys.modifiers.reduce((mask, name) => mask | (MODIFIER_MASKS[name] ?? 0), 0)
    const grabs = JSON.stringify([wanted, wanted.length > 0 && held])
    if (grabs === this.#grabbed) return
    this.#grabbed = grabs
    x.call(xlib.XUngrabKey, 0, ANY_MODIFIER, x.root)
    x.call(xlib.XUngrabButton, 0, ANY_MODIFIER, x.root)
    for (const { keyCode, button } of wanted) {
      const keycode = keyCode !== undefined && xKeycode(keyCode, this.#keycodeOf)
      for (const lock of LOCK_MASKS) {
        if (keycode) x.call(xlib.XGrabKey, keycode, held | lock, x.root, 0, ASYNC, ASYNC)
        else if (button)
          x.call(xlib.XGrabButton, button + WHEEL_BUTTONS, lock, x.root, 0, 0, ASYNC, ASYNC, 0, 0)
      }
    }
  }
}
